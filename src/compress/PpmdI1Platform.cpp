#include "compress/PpmdI1Platform.h"

#include "compress/PpmdStreams.h"
#include "compress/PpmdVariantI.h"

namespace quarvel {

namespace {

bool reportAbort(bool done, const _qvIoParams& io, LogBase& log) {
    if (!done && io.monitor() && io.monitor()->isAborted(log)) log.LogError("Aborted by application callback.");
    return done;
}

}  // namespace

bool PpmdI1Platform::decompress(unsigned restoration, unsigned order, unsigned memoryMb, _qvDataSource& in,
                                _qvOutput& out, const _qvIoParams& io, LogBase& log) {
    auto model = std::make_unique<PpmdModel<PpmdVariantI>>();
    PpmdRangeDecoder coder;
    return model->start(order, size_t(memoryMb) << 20, restoration) &&
           reportAbort(ppmdDecode(*model, coder, in, out, io, log), io, log);
}

bool PpmdI1Platform::compress(unsigned restoration, unsigned order, unsigned memoryMb, _qvDataSource& in,
                              _qvOutput& out, const _qvIoParams& io, LogBase& log) {
    auto model = std::make_unique<PpmdModel<PpmdVariantI>>();
    if (!model->start(order, size_t(memoryMb) << 20, restoration)) return false;
    PpmdRangeEncoder coder;
    return reportAbort(ppmdEncode(*model, coder, in, out, io, log) && ppmdEncodeEnd(*model, coder, out, io, log), io,
                       log);
}

}  // namespace quarvel
