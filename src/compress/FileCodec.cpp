#include "compress/FileCodec.h"

#include "io/FileDataSource.h"
#include "io/FileReplacement.h"
#include "io/Output.h"

namespace quarvel {

namespace {

class ReplacementOutput final : public _qvOutput {
public:
    explicit ReplacementOutput(QuarvelHandle& file) : m_file(file) {}
    bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams&, LogBase& log) override {
        return !m_failed && m_file.writeBytes(bytes, count, log);
    }

private:
    QuarvelHandle& m_file;
};

}  // namespace

bool codeFile(TextView inPath, TextView outPath, const _qvIoParams& io, LogBase& log,
              const std::function<bool(_qvDataSource&, _qvOutput&)>& codec) {
    _qvFileDataSource in;
    FileReplacement replacement;
    if (!in.openDataSourceFile(inPath, log) || !replacement.begin(outPath, log)) return false;
    if (io.monitor()) {
        io.monitor()->progressReset(in.getFileSize64(&log));
        in.progressByCount = true;
    }
    ReplacementOutput out(replacement.handle());
    return codec(in, out) && replacement.commit(log);
}

}  // namespace quarvel
