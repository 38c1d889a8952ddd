#include "crypto/hash/Digest.h"

#include <vector>

#include "core/DataBufferView.h"
#include "core/StringBuffer.h"
#include "io/DataSource.h"

namespace quarvel {

void Digest::digestBytes(const void* data, size_t size, uint8_t* out) {
    initialize();
    update(data, size);
    final(out);
}

void Digest::digestData(const DataBuffer& data, uint8_t* out) { digestBytes(data.getData(), data.getSize(), out); }

void Digest::digestString(const StringBuffer& text, uint8_t* out) {
    digestBytes(text.getString(), text.getSize(), out);
}

void Digest::digestBufferSet(const _qvBufferSet& set, uint8_t* out) {
    initialize();
    for (Bytes range : set) update(range);
    final(out);
}

bool Digest::digestSource(_qvDataSource& source, uint8_t* out, DataBuffer* copy, ProgressMonitor* monitor,
                          LogBase& log) {
    if (!out) return false;
    initialize();
    std::vector<uint8_t> buffer(20'000);
    for (bool end = source.endOfStream(); !end;) {
        size_t count = 0;
        if (!source.readSource(buffer.data(), buffer.size(), count, end, monitor, 0, log)) return false;
        if (copy) copy->append(buffer.data(), count);
        update(buffer.data(), count);
        if (monitor && monitor->consumeProgress(int64_t(count), log)) {
            log.LogError(abortMessage());
            return false;
        }
    }
    final(out);
    return true;
}

}  // namespace quarvel
