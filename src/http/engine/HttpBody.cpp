#include "http/engine/HttpBody.h"

#include <algorithm>

#include "core/LogBase.h"
#include "header/FileTypes.h"
#include "io/FileDataSource.h"
#include "io/FileSys.h"
#include "text/CharsetChoice.h"
#include "text/EncodingConvert.h"

namespace quarvel {
namespace {

// A name between double quotes, which neither ends them nor its line.
void appendQuoted(TextView name, int codePage, StringBuffer& out) {
    DataBuffer converted;
    std::string_view text = name;
    const bool asUtf8 = codePage == codepage::utf8 || codePage == codepage::ascii || codePage == codepage::utf16 ||
                        codePage == codepage::utf16BE || codePage == codepage::utf32 || codePage == codepage::utf32BE;
    if (!asUtf8 && EncodingConvert::convertWithoutLoss(codePage, name, converted)) text = converted.text();
    out.appendChar('"');
    for (char c : text) {
        if (c == '"' || c == '\r' || c == '\n') {
            out.append(c == '"' ? "%22" : c == '\r' ? "%0D" : "%0A");
        } else {
            out.appendChar(uint8_t(c));
        }
    }
    out.appendChar('"');
}

StringBuffer withoutFolder(const XString& path) {
    return StringBuffer(path.view().substr(path.view().find_last_of("/\\") + 1));
}

void appendPartType(const HttpRequestItem& item, TextView fileName, StringBuffer& out) {
    StringBuffer type(item.contentType);
    if (type.isEmpty()) item.partHeader.getMimeFieldUtf8("Content-Type", type);
    if (type.isEmpty() && !fileName.empty()) {
        contentTypeForFilename(fileName, type);
        if (type.isEmpty()) type.setString("application/octet-stream");
    }
    type.truncateTo(std::min(type.view().find_first_of("\r\n"), type.getSize()));
    if (!type.isEmpty()) out.append3("Content-Type: ", type, "\r\n");
}

bool sendFile(const XString& path, uint64_t offset, uint64_t count, _qvOutput& out, const _qvIoParams& io,
              LogBase& log) {
    _qvFileDataSource source;
    if (!source.openDataSourceFile(path, log)) {
        log.LogDataX("filename", path);
        return fail(log, "Failed to open source file");
    }
    if (offset && !source.seekAbsolute(int64_t(offset), log)) return false;
    // In large pieces: each one is a question whether the server has answered already.
    std::vector<uint8_t> buffer(size_t(std::min<uint64_t>(count, 1 << 18)));
    while (count) {
        size_t got = 0;
        bool end = false;
        const size_t wanted = size_t(std::min<uint64_t>(count, buffer.size()));
        const bool read = source.readSource(buffer.data(), wanted, got, end, io, 0, log) && got;
        if (!read || !out.writeBytes(buffer.data(), got, io, log))
            return fail(log, "Failed to copy file data to output.");
        count -= got;
    }
    return true;
}

}  // namespace

// Writes the parts, or only counts their bytes.
class HttpBody::PartWriter {
public:
    PartWriter() = default;
    PartWriter(_qvOutput& out, const _qvIoParams& io) : m_out(&out), m_io(&io) {}

    uint64_t size = 0;

    bool write(TextView bytes, const char* failure, LogBase& log) {
        size += bytes.size();
        return !m_out || m_out->writeBytes(bytes.data(), bytes.size(), *m_io, log) || fail(log, failure);
    }
    bool writeFile(const XString& path, uint64_t count, LogBase& log) {
        size += count;
        return !m_out || sendFile(path, 0, count, *m_out, *m_io, log);
    }
    void report(const char* name, const StringBuffer& value) {
        if (m_out && m_io->monitor()) m_io->monitor()->progressInfo(name, value.getString());
    }

private:
    _qvOutput* m_out = nullptr;
    const _qvIoParams* m_io = nullptr;
};

bool HttpBody::setMultipart(const HttpRequestData& data, Type kind, TextView partBoundary, TextView textCharset,
                            LogBase& log) {
    type = kind;
    m_data = &data;
    boundary.setString(partBoundary);
    charset.setString(textCharset);
    m_bytes = data.body.bytes();
    m_fileSizes.assign(data.items.size(), 0);
    for (size_t i = 0; i < data.items.size(); ++i) {
        if (!data.items[i].stream) continue;
        bool ok = false;
        m_fileSizes[i] = FileSys::fileSize64(data.items[i].fileName, ok, log);
        if (!ok) return false;
    }
    PartWriter counter;
    if (!genMultipartFormData(counter, log)) return false;
    size = counter.size;
    return true;
}

bool HttpBody::setFile(const HttpRequestData& data, LogBase& log) {
    bool ok = false;
    const uint64_t whole = FileSys::fileSize64(data.bodyFile, ok, log);
    if (!ok) return false;
    // An empty body would empty the resource.
    if (data.fileOffset && data.fileOffset >= whole) {
        log.LogDataInt64("fileOffset", int64_t(data.fileOffset));
        log.LogDataInt64("fileSize", int64_t(whole));
        return fail(log, "The file has nothing from there on.");
    }
    type = file;
    m_data = &data;
    size = whole - std::min(whole, data.fileOffset);
    if (data.fileChunkSize) size = std::min(size, data.fileChunkSize);
    return true;
}

void HttpBody::setMemory(std::span<const uint8_t> bytes) {
    type = memory;
    m_bytes = bytes;
    size = bytes.size();
}

void HttpBody::setParams(StringBuffer&& encoded) {
    type = params;
    text = std::move(encoded);
    size = text.getSize();
}

bool HttpBody::genMultipartFormData(PartWriter& writer, LogBase& log) const {
    LogContextExitor context(log, "genMultipartFormData");
    if (m_data->items.empty()) {
        return writer.write({reinterpret_cast<const char*>(m_bytes.data()), m_bytes.size()},
                            "Failed to write in-memory data to output.", log);
    }
    _qvCharset named;
    const int codePage = !charset.isEmpty() && named.setByName(charset) ? named.getCodePage() : codepage::utf8;
    const bool smallLetters = std::any_of(m_data->items.begin(), m_data->items.end(), [](auto& item) {
        return item.contentType.equals("application/x-ups-binary");
    });

    for (size_t i = 0; i < m_data->items.size(); ++i) {
        LogContextExitor each(log, "requestParam");
        const auto& item = m_data->items[i];
        StringBuffer value;
        const bool isText = item.strUtf8;
        if (isText) {
            DataBuffer utf8;
            if (!item.loadValue(utf8, log)) return fail(log, "Failed to load HTTP item data from file.");
            appendInCharset(utf8.text(), charset, value);
        }
        const uint64_t valueSize = isText ? value.getSize() : item.stream ? m_fileSizes[i] : item.data.getSize();

        StringBuffer header;
        header.append3("--", boundary, "\r\n");
        const StringBuffer fileName = withoutFolder(item.fileName);
        if (!item.partHeader.hasField("Content-Disposition")) {
            header.append("Content-Disposition: form-data");
            if (!item.name.isEmpty()) {
                header.append("; name=");
                appendQuoted(item.name, codePage, header);
            }
            if (!fileName.isEmpty()) {
                header.append("; filename=");
                appendQuoted(fileName, codePage, header);
                writer.report("UploadFilename", fileName);
            }
            header.appendCrlf();
        }
        appendPartType(item, fileName, header);
        MimeHeader own(item.partHeader);
        own.getMimeHeaderHttp2(
            header, 0, {.contentType = true, .contentLength = true, .expect = true, .transferEncoding = true}, log);
        if (own.hasField("Content-Length")) {
            header.append("Content-Length: ");
            header.appendUInt64(valueSize);
            header.appendCrlf();
        }
        if (smallLetters) {
            header.replaceFirstOccurrence("Content-Length", "Content-length", false);
            header.replaceFirstOccurrence("Content-Type", "Content-type", false);
        }
        header.appendCrlf();
        writer.report("SubPartHeader", header);
        if (!writer.write(header, "Failed to send HTTP sub-header to output.", log)) return false;

        const bool written = isText ? writer.write(value, "Failed to send HTTP item text body to output.", log)
                             : item.stream
                                 ? writer.writeFile(item.fileName, valueSize, log)
                                 : writer.write(item.data.text(), "Failed to write in-memory data to output.", log);
        if (!written || !writer.write("\r\n", "Failed to send HTTP item text body to output.", log)) return false;
    }
    StringBuffer end;
    end.append3("--", boundary, "--\r\n");
    return writer.write(end, "Failed to send final boundary string to output.", log);
}

bool HttpBody::genRequestBody(DataBuffer& out, const _qvIoParams& io, LogBase& log) const {
    OutputDataBuffer output(out);
    return genRequestBodygenRequestBodyOut(output, io, log);
}

bool HttpBody::genRequestBodygenRequestBodyOut(_qvOutput& out, const _qvIoParams& io, LogBase& log) const {
    LogContextExitor context(log, "genRequestBodygenRequestBodyOut");
    if (log.isVerbose()) log.LogDataLong("rqdType", type);
    switch (type) {
        case formData:
        case multipart: {
            PartWriter writer(out, io);
            return genMultipartFormData(writer, log);
        }
        case params:
            return out.writeSb(text, io, log);
        case file:
            return sendFile(m_data->bodyFile, m_data->fileOffset, size, out, io, log);
        case memory:
            return out.writeBytes(m_bytes.data(), m_bytes.size(), io, log);
        case none:
            break;
    }
    return true;
}

}  // namespace quarvel
