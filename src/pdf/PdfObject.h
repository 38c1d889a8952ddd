#pragma once

#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "core/DataBuffer.h"
#include "core/Ref.h"
#include "core/StringBuffer.h"
#include "pdf/PdfDictionary.h"
#include "pdf/PdfKind.h"

namespace quarvel {

class LogBase;
class _qvPdf;
class _qvPdfIndirectObj3;

// What to do with a stream whose filters cannot be undone here.
enum class PdfOtherFilters { refuse, giveAsStored };

// An object of a document: one that lies in its file, or one that has its value itself. Both answer the same
// questions.
//
// Values are texts in the notation of PDF until a getter is asked. Strings in them are plain, also in an encrypted
// document: they are decrypted when they come out of the file and encrypted when they are written, so a value can move
// from one object to another.
//
// The document must be the one that the object came from, and still hold the same file. What fails logs a
// "pdfParseError" with a number for the place.
class _qvPdfIndirectObj : public RefCountedObject {
public:
    PdfRef ref;  // its own number and generation
    PdfKind kind = PdfKind::none;
    bool isHexString = false;
    bool isTrailer = false;     // a trailer or a cross-reference stream, whose strings are never encrypted
    bool isCompressed = false;  // it comes out of an object stream
    uint32_t length = 0;        // of the value in the file or the object stream; of a stream, its dictionary

    // The dictionary of a dictionary or a stream. It is read at the first call and belongs to the object: changes in
    // it stay, and are written when the object has its own value. Null when there is none.
    virtual _qvPdfDict* loadDictionary(_qvPdf& pdf, LogBase& log) = 0;
    // Whether it is a stream with a dictionary.
    virtual bool loadStreamDict(_qvPdf& pdf, LogBase& log) = 0;

    // A stream's data, decrypted and unpacked. They come as a view: of the file, of the object's own value, or of the
    // buffer, which is used when the data are not there as such. So keep the document, the object and the buffer
    // until you are done with them.
    virtual bool decodeStreamData2(_qvPdf& pdf, PdfOtherFilters others, DataBuffer& buffer,
                                   std::span<const uint8_t>& data, LogBase& log) = 0;

    // These append the value, and fail for another kind of object. A string gives its bytes, an array its text with the
    // brackets, a name its text with the slash.
    bool getStringValue(_qvPdf& pdf, DataBuffer& out, LogBase& log);
    bool getArrayText(_qvPdf& pdf, StringBuffer& out, LogBase& log);
    bool getNumberText(_qvPdf& pdf, StringBuffer& out, LogBase& log);  // fewer than 64 characters
    bool getNameValue(_qvPdf& pdf, StringBuffer& out, LogBase& log);
    bool getReferenceText(_qvPdf& pdf, StringBuffer& out) const;  // of one that is a reference itself: "12 0 R"
    // The references in an array that has nothing else.
    bool getArrayOfReferences(_qvPdf& pdf, std::vector<PdfRef>& out, LogBase& log);
    // 0 for what is no number, or a negative one.
    uint32_t getIntValue(_qvPdf& pdf);
    bool getBoolValue(_qvPdf& pdf);

    virtual bool isFileBacked() const = 0;
    // A copy to be changed and written, with the same number and generation.
    Ref<_qvPdfIndirectObj3> cloneToIndirect(_qvPdf& pdf, LogBase& log);

protected:
    // The whole value as it is written, without a stream's data; strings in it may still be encrypted.
    virtual std::string_view rawText(const _qvPdf& pdf) const = 0;
    // The same with plain strings. The buffer is used when something had to be decrypted.
    virtual std::string_view plainText(_qvPdf& pdf, StringBuffer& buffer, LogBase& log) const = 0;

    std::unique_ptr<_qvPdfDict> m_dict;
};

// An object in the file, known by where it stands there.
class _qvPdfObject2 final : public _qvPdfIndirectObj {
public:
    uint32_t offset = 0;                      // of the value
    uint32_t dataOffset = 0, dataLength = 0;  // of a stream's data
    uint32_t start = 0, end = 0;              // the object in the file, from its number to behind "endobj"

    _qvPdfDict* loadDictionary(_qvPdf& pdf, LogBase& log) override;
    bool loadStreamDict(_qvPdf& pdf, LogBase& log) override;
    bool decodeStreamData2(_qvPdf& pdf, PdfOtherFilters others, DataBuffer& buffer, std::span<const uint8_t>& data,
                           LogBase& log) override;
    bool isFileBacked() const override { return true; }

protected:
    std::string_view rawText(const _qvPdf& pdf) const override;
    std::string_view plainText(_qvPdf& pdf, StringBuffer& buffer, LogBase& log) const override;

private:
    mutable StringBuffer m_plainArray;  // of an encrypted document
};

// An object with a value of its own: new, a copy, a part of an array, or out of an object stream. Only these are
// written.
class _qvPdfIndirectObj3 final : public _qvPdfIndirectObj {
public:
    // The text of the value; for a stream its data, unpacked. A dictionary that was loaded is no longer here.
    DataBuffer value;

    _qvPdfDict* loadDictionary(_qvPdf& pdf, LogBase& log) override;
    bool loadStreamDict(_qvPdf& pdf, LogBase& log) override { return loadDictionary(pdf, log) != nullptr; }
    bool decodeStreamData2(_qvPdf& pdf, PdfOtherFilters others, DataBuffer& buffer, std::span<const uint8_t>& data,
                           LogBase& log) override;
    bool isFileBacked() const override { return false; }

    void setDictionary(_qvPdfDict dictionary) { m_dict = std::make_unique<_qvPdfDict>(std::move(dictionary)); }
    // Puts a reference at the end of an array.
    bool appendRefToArray(PdfRef target, LogBase& log);

    // Appends the object as it stands in a file; the body alone is its value without "12 0 obj" and "endobj". In an
    // encrypted document it is encrypted, all but a signature's /Contents and what stands for its /ByteRange.
    enum class Form { object, body };
    bool writeToDb3(_qvPdf& pdf, Form form, DataBuffer& out, LogBase& log);

protected:
    std::string_view rawText(const _qvPdf&) const override { return value.text(); }
    std::string_view plainText(_qvPdf&, StringBuffer&, LogBase&) const override { return value.text(); }

private:
    friend class _qvPdfIndirectObj;
    bool writeText(_qvPdf& pdf, std::string_view text, DataBuffer& out, LogBase& log) const;
    bool writeStreamDataToDb3(_qvPdf& pdf, DataBuffer& out, LogBase& log) const;
};

// The object that stands at the position, as one with its own value; the position moves behind it and the white space
// that follows. It gets no number. Null when there is none.
Ref<_qvPdfIndirectObj3> parseNextObject3(std::string_view text, size_t& at, LogBase& log);
// The elements of an array.
bool parseDirectArray(std::string_view text, std::vector<Ref<_qvPdfIndirectObj3>>& out, LogBase& log);
// The elements of an array that has nothing but references, and nulls, which are left out.
bool parseRefArray(std::string_view text, std::vector<PdfRef>& out);

}  // namespace quarvel
