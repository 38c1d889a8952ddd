/*
 * Renders a PDF object as JSON by recursive descent. One writer serves one call: write() chooses
 * by kind, and arrays, dictionaries and followed references come back to it one level deeper. The
 * depth and a shared count of objects keep this finite. Text is appended as soon as it is known,
 * so after a failure the output keeps the part written until then.
 */
#include "pdf/PdfJson.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "pdf/PdfDocument.h"
#include "pdf/PdfText.h"

namespace quarvel {

namespace {

// The outermost object has depth 0. A followed reference takes a level too, so a chain that leads
// back to itself ends here.
constexpr int deepestNesting = 50;
// Counted in bytes: 128 of them still give 256 digits, 129 give only <hex_data>.
constexpr size_t longestHexString = 128;

// JSON allows neither a plus sign nor leading zeros. "0" and "-12" pass; "007", "+5", "1.5" and
// "-" do not, and are written as strings.
bool isJsonInteger(std::string_view text) {
    if (text.starts_with('-')) text.remove_prefix(1);
    return !text.empty() && (text.size() == 1 || text[0] != '0') &&
           std::ranges::all_of(text, [](char c) { return isDigit(uint8_t(c)); });
}

class PdfJsonWriter {
public:
    PdfJsonWriter(_qvPdf& pdf, bool followsReferences, StringBuffer& out, LogBase& log)
        : m_pdf(pdf), m_followsReferences(followsReferences), m_out(out), m_log(log) {}

    // The key matters only to strings. A false ends the whole writing, since each container hands
    // it up at once; the count of objects may therefore run below zero without harm.
    bool write(_qvPdfIndirectObj& object, TextView key, bool isInContainer, int depth) {
        // What refers to one object again and again is short in the file, and without end here. So are arrays in
        // arrays, each of which has a copy of those in it.
        if (depth > deepestNesting || m_objectsLeft-- == 0 || !m_pdf.mayTake(object.length))
            return logPdfParseError(m_log, 17344);
        switch (object.kind) {
            case PdfKind::array:
                return writeArray(object, depth);
            case PdfKind::dictionary:
            case PdfKind::stream:
                return writeDictionary(object, depth);
            case PdfKind::reference:
                return writeReference(object, key, isInContainer, depth);
            case PdfKind::boolean:
                return writeScalar("bool", object.getBoolValue(m_pdf) ? "true" : "false", isInContainer);
            case PdfKind::null:
                return writeScalar("bool", "null", isInContainer);
            case PdfKind::number: {
                StringBuffer text;
                object.getNumberText(m_pdf, text, m_log);
                return isJsonInteger(text.view()) ? writeScalar("numeric", text, isInContainer)
                                                  : writeScalar("numeric", quoted(text), isInContainer);
            }
            case PdfKind::name: {
                StringBuffer text;
                object.getNameValue(m_pdf, text, m_log);
                return writeScalar("name", quoted(pdfTextToUtf8(text.view())), isInContainer);
            }
            case PdfKind::string:
                return writeScalar(object.isHexString ? "hexString" : "string", quoted(stringText(object, key)),
                                   isInContainer);
            case PdfKind::none:
                break;
        }
        return logPdfParseError(m_log, 17300);
    }

private:
    static StringBuffer quoted(TextView text) {
        StringBuffer out("\"");
        out.appendJsonEscaped(text);
        out.appendChar('"');
        return out;
    }

    // The value must be JSON already, as nothing is escaped here: text comes through quoted(),
    // while integers, true and null go bare. Alone, 12 becomes {"numeric":12}.
    bool writeScalar(TextView kind, TextView value, bool isInContainer) {
        if (isInContainer) return m_out.append(value);
        m_out.append3("{\"", kind, "\":");
        return m_out.append2(value, "}");
    }

    StringBuffer stringText(_qvPdfIndirectObj& object, TextView key) {
        DataBuffer bytes;
        // An unreadable string does not end the writing; the word ERROR takes its place.
        if (!object.getStringValue(m_pdf, bytes, m_log)) return "ERROR";
        // Asked before the key, so a certificate given as a hexadecimal string is shown as one and
        // not as base64.
        if (object.isHexString) {
            StringBuffer text("<");
            if (bytes.getSize() <= longestHexString)
                bytes.toHexSb(text);
            else
                text.append("hex_data");
            text.appendChar('>');
            return text;
        }
        if (key.view() != "/Cert") return pdfTextToUtf8(bytes.text());
        StringBuffer text;
        text.appendBase64(bytes.getData(), bytes.getSize());
        return text;
    }

    bool writeArray(_qvPdfIndirectObj& object, int depth) {
        StringBuffer text;
        std::vector<Ref<_qvPdfIndirectObj3>> elements;
        if (!object.getArrayText(m_pdf, text, m_log) || !parseDirectArray(text.view(), elements, m_log))
            return logPdfParseError(m_log, 19400);
        // The elements exist in memory from here on, so they are charged at once, and each again
        // when it is written: an array of 1000 numbers costs 2001. The minimum keeps the count
        // from wrapping around.
        m_objectsLeft -= std::min(m_objectsLeft, elements.size());
        m_out.appendChar('[');
        for (const auto& element : elements) {
            if (element != elements[0]) m_out.appendChar(',');
            if (!write(*element, {}, true, depth + 1)) return false;
        }
        return m_out.appendChar(']');
    }

    bool writeDictionary(_qvPdfIndirectObj& object, int depth) {
        const _qvPdfDict* const dictionary = object.loadDictionary(m_pdf, m_log);
        if (!dictionary) return logPdfParseError(m_log, 19401);
        m_out.appendChar('{');
        for (const auto& entry : dictionary->entries()) {
            if (&entry != &dictionary->entries()[0]) m_out.appendChar(',');
            m_out.append2(quoted(pdfTextToUtf8(entry.key)), ":");
            size_t at = 0;
            // Entries hold the raw text of their values. One that cannot be parsed becomes "ERROR"
            // and the others follow, whereas a failure within write() ends everything.
            const auto value = parseNextObject3(entry.value, at, m_log);
            if (!value) {
                logPdfParseError(m_log, 19403);
                m_out.append("\"ERROR\"");
            } else if (!write(*value, entry.key, true, depth + 1)) {
                return false;
            }
        }
        return m_out.appendChar('}');
    }

    bool writeReference(_qvPdfIndirectObj& object, TextView key, bool isInContainer, int depth) {
        StringBuffer text;
        object.getReferenceText(m_pdf, text);
        if (m_followsReferences) {
            // The key goes along, so a certificate behind a reference is still written as base64.
            // Without a target the text reads "12 0 R nonexist".
            if (const auto target = m_pdf.fetchObjectByRefText(text, m_log))
                return write(*target, key, isInContainer, depth + 1);
            text.append(" nonexist");
        }
        return writeScalar("ref", quoted(text), isInContainer);
    }

    _qvPdf& m_pdf;
    const bool m_followsReferences;
    StringBuffer& m_out;
    LogBase& m_log;
    // Shared by the whole recursion, because depth alone is no limit: two references on each of 50
    // levels would make 2^50 objects.
    size_t m_objectsLeft = 1'000'000;
};

}  // namespace

bool writeObjectJson(_qvPdf& pdf, _qvPdfIndirectObj& object, TextView key, PdfJsonForm form, StringBuffer& out,
                     LogBase& log) {
    return PdfJsonWriter(pdf, form.followsReferences, out, log).write(object, key, form.isInContainer, 0);
}

}  // namespace quarvel
