#include "crypto/hash/Digest.h"

#include "core/DataBufferView.h"
#include "core/StringBuffer.h"
#include "crypto/hash/SourceReader.h"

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

bool Digest::digestSource(_qvDataSource& source, ProgressMonitor* monitor, LogBase& log, uint8_t* out,
                          DataBuffer* copy) {
    if (!out) return false;
    initialize();
    SourceReader reader(source, 20'000, monitor, copy);
    while (reader.next(log)) {
        update(reader.piece());
        if (reader.stopped(abortMessage(), log)) return false;
    }
    if (reader.failed()) return false;
    final(out);
    return true;
}

}  // namespace quarvel
