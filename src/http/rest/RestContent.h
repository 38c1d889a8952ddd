#pragma once

#include "http/rest/RestRequest.h"

namespace quarvel {

// The ways in which a body goes out. Each has a row in the table of RestContent.cpp.
enum class RestForm : uint8_t { none, bytes, form, multipart, multipartInChunks, stream, streamInChunks };

struct RestFormRules {
    const char* context;              // in the log
    int firstRepeat;                  // of the numbers that name its repeats there
    MimeHeader::SkippedFields skips;  // what the head leaves out, though the request has it
};
const RestFormRules& rulesOf(RestForm form);

// What follows a request's head: pieces of memory and streams, in order.
class RestContent {
public:
    struct Piece {
        std::span<const uint8_t> bytes() const { return owned ? owned->bytes() : borrowed; }

        std::shared_ptr<const DataBuffer> owned;
        std::span<const uint8_t> borrowed;
        RestStream* stream = nullptr;
        uint64_t streamSize = 0;
        StringBuffer compression;  // of a stream that goes out in chunks
        bool isBody = false;       // of a part: the log shows its size alone
    };

    RestForm form = RestForm::none;
    std::vector<Piece> pieces;
    StringBuffer digest;      // of all, as the service wants it
    StringBuffer transcript;  // of a multipart, for the log: bodies as their sizes
    bool isJoinedMultipart = false;

    bool isInChunks() const { return form == RestForm::multipartInChunks || form == RestForm::streamInChunks; }
    uint64_t size() const;
    void addText(TextView text);
    void addBytes(DataBuffer&& bytes, bool isBody = false);
    // The pieces of all parts. Boundaries that are missing are added to the headers.
    struct Writing {
        bool again;  // the same request was tried before
        bool allowFolding;
        bool isNested = false;
    };
    bool addParts(MimeHeader& header, std::vector<RestPart>& parts, const Writing& how, LogBase& log);
    // All pieces become one.
    void join();
    void writeTranscript();

private:
    bool addPart(RestPart& part, const Writing& how, LogBase& log);
    bool addPartBody(const RestPart& part, bool again, LogBase& log);
};

// Bodies as bytes. The outputs are replaced.

// By the charset that the Content-Type or the text itself names.
bool textBodyToBinary(const MimeHeader& header, const XString& text, DataBuffer& out, LogBase& log);
void genFormUrlEncodedBody(const MimeHeader& header, const _qvParamSet& params, bool encodesPercent, StringBuffer& out,
                           LogBase& log);
// "gzip", "deflate" or nothing
void getBodyCompression(const MimeHeader& header, StringBuffer& out, LogBase& log);
// Compress and encode as the header says; what it doesn't ask for leaves the body as it is.
bool compressBody(const MimeHeader& header, DataBuffer& body, LogBase& log);
bool encodeBody(const MimeHeader& header, DataBuffer& body, LogBase& log);

}  // namespace quarvel
