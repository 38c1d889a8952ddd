/*
 * Prepares a document's /AcroForm for a signature field and finds or makes the font for its text.
 * addOrUpdateAcroformForSig works on a copy of the form: it completes the default resources
 * through DefaultResources, lists the new field and queues the copy in objectsToWrite.
 * getAcroformFontRefForSig serves a field that is already there and changes the form only to drop
 * /NeedAppearances. New dictionaries are built as PDF text; add() queues each one and returns its
 * reference for use in the next, so an encoding is made before its font. createJpgImageResource
 * stands apart and leaves the queueing to its caller.
 */
#include "pdf/PdfForm.h"

#include <set>

#include "core/LogBase.h"
#include "pdf/PdfScan.h"
#include "xml/xmp/Jpeg.h"

namespace quarvel {

namespace {

#include "pdf/GlyphNames.inc"

// The table is pasted right behind "[128" in /Differences, so its first name belongs to code 128.
// A code page without a case of its own gets the names of 1252.
const char* glyphNames(int codePage) {
    switch (codePage) {
        case 1250:
            return glyphNames1250;
        case 1251:
            return glyphNames1251;
        case 1253:
            return glyphNames1253;
        case 1254:
            return glyphNames1254;
        case 1255:
            return glyphNames1255;
        case 1256:
            return glyphNames1256;
        case 1257:
            return glyphNames1257;
        case 1258:
            return glyphNames1258;
        default:
            return glyphNames1252;
    }
}

// Makes an object that will be written, and gives its reference.
std::string add(_qvPdf& pdf, Ref<_qvPdfIndirectObj3> object) {
    // The reference has to be read first, since the move empties object.
    std::string reference(object->ref.text().view());
    pdf.objectsToWrite.push_back(std::move(object));
    return reference;
}

// The list starts at code 128, so the codes below keep the font's own base encoding. Each call
// queues a new object.
std::string createSigTextEncoding(_qvPdf& pdf, int codePage) {
    return add(pdf, pdf.newPdfDataObject(PdfKind::dictionary, "<</Differences[128" + std::string(glyphNames(codePage)) +
                                                                  "]/Type/Encoding>>"));
}

// Readers know how wide the Latin letters of this font are. Without the widths of the others, some draw those one upon
// the other.
std::string widthsOfOtherLetters(int codePage) {
    // An empty result leaves the widths out of the font. The four code pages are those of
    // Cyrillic, Greek, Hebrew and Arabic.
    if (codePage != 1251 && codePage != 1253 && codePage != 1255 && codePage != 1256) return {};
    constexpr uint16_t latin[] = {278,  278, 355, 556, 556, 889, 667, 191, 333, 333, 389, 584, 278, 333, 278, 278,
                                  556,  556, 556, 556, 556, 556, 556, 556, 556, 556, 278, 278, 584, 584, 584, 556,
                                  1015, 667, 667, 722, 722, 667, 611, 778, 722, 278, 500, 667, 556, 833, 722, 778,
                                  667,  778, 722, 667, 611, 722, 667, 944, 667, 667, 611, 278, 278, 278, 469, 556,
                                  333,  556, 556, 500, 556, 556, 278, 556, 556, 222, 222, 500, 222, 833, 556, 556,
                                  556,  556, 333, 500, 278, 556, 500, 722, 500, 500, 500, 334, 260, 334, 584};
    std::string widths = "/FirstChar 32/LastChar 255/Widths[";
    // The 224 widths are for the codes 32 to 255. The table has 95 of them, up to code 126, and
    // 556 stands for the rest. For 'A', code 65, i is 33 and the width 667. This count must agree
    // with /FirstChar and /LastChar.
    for (size_t i = 0; i < 224; ++i) widths += std::to_string(i < std::size(latin) ? latin[i] : 556) + ' ';
    widths.back() = ']';
    return widths;
}

// The encoding is pasted in as it stands, so it may be a reference or a whole dictionary.
std::string createHelvFont(_qvPdf& pdf, const std::string& encoding, int codePage) {
    return add(pdf, pdf.newPdfDataObject(PdfKind::dictionary, "<</BaseFont/Helvetica/Encoding " + encoding +
                                                                  "/Name/Helv/Subtype/Type1/Type/Font" +
                                                                  widthsOfOtherLetters(codePage) + ">>"));
}

// The stream is a lone PDF comment, so it paints nothing. Its length of 10 bytes is given by hand
// and must follow the text.
std::string createDsBlankForm(_qvPdf& pdf, LogBase& log) {
    const DataBuffer content(std::span(reinterpret_cast<const uint8_t*>("% DSBlank\n"), 10));
    auto form = pdf.newStreamObject(content.bytes(), false);
    _qvPdfDict& dictionary = *form->loadDictionary(pdf, log);
    dictionary.appendEntry("/BBox", "[0.0 0.0 100.0 100.0]");
    dictionary.appendEntry("/Resources", "<<>>");
    dictionary.appendEntry("/Subtype", "/Form");
    dictionary.appendEntry("/Type", "/XObject");
    return add(pdf, std::move(form));
}

// Asks for the same entries that createDsBlankForm writes, so a blank form from an earlier
// signature is recognised and not added again.
bool isFormXObject(_qvPdf& pdf, const Ref<_qvPdfIndirectObj>& object, LogBase& log) {
    if (!object || object->kind != PdfKind::stream) return false;
    const _qvPdfDict* const dictionary = object->loadDictionary(pdf, log);
    return dictionary && dictionary->hasKey("/BBox") && dictionary->entryEquals("/Subtype", "/Form") &&
           dictionary->entryEquals("/Type", "/XObject");
}

// The first of these fonts that the resources refer to
bool findFont(const _qvPdfDict& fonts, std::initializer_list<TextView> names, StringBuffer& font) {
    // The order of the names is the order of preference. A font dictionary that stands directly in
    // the resources is passed over, because callers need a reference.
    for (const TextView name : names)
        if (fonts.getEntryType(name) == PdfKind::reference) return font.setString(fonts.findEntry(name)->value);
    return false;
}

// The form's default resources, which other fields use as well: what they have stays.
class DefaultResources {
public:
    DefaultResources(_qvPdf& pdf, _qvPdfDict& resources, LogBase& log)
        : m_pdf(pdf), m_resources(resources), m_log(log) {}

    // Tells the caller to write the resources back as /DR; until then the changes are in memory
    // only.
    bool isModified = false;

    // Text with other than ASCII letters gets a new font each time, because the encoding of a font
    // already there may lack those letters. ASCII text takes a known font if there is one, or else
    // a new one with the shared /PDFDocEncoding.
    bool findOrAddFont(const _qvPdfN2& appearance, StringBuffer& font) {
        _qvPdfDict fonts;
        m_resources.getSubDictionary(m_pdf, "/Font", fonts, m_log);
        if (!appearance.isNonAscii() && findFont(fonts, {"/MyriadPro-Regular", "/Helv"}, font)) return true;
        std::string encoding;
        if (appearance.isNonAscii())
            encoding = createSigTextEncoding(m_pdf, appearance.codePage());
        else if (!findOrAddDocEncoding(appearance, encoding))
            return logPdfParseError(m_log, 63810);
        font.setString(createHelvFont(m_pdf, encoding, appearance.codePage()));
        std::string name = "/Helv";
        // Looks for a free name so that no font of another field is replaced: with /Helv and
        // /Helv1 taken, the new one becomes /Helv2.
        for (int i = 1; fonts.hasKey(name); ++i) name = "/Helv" + std::to_string(i);
        fonts.appendEntry(name, font);
        isModified = true;
        return m_resources.addOrUpdateSubDict("/Font", fonts, m_log) || logPdfParseError(m_log, 63811);
    }

    // Some readers expect this blank form where signatures are to be seen.
    bool addBlankForm() {
        _qvPdfDict objects;
        m_resources.getSubDictionary(m_pdf, "/XObject", objects, m_log);
        if (objects.getEntryType("/DSz") == PdfKind::reference &&
            isFormXObject(m_pdf, objects.getKeyObj(m_pdf, "/DSz", m_log), m_log))
            return true;
        // Unlike a font, this entry has a fixed name, so whatever stood under /DSz without being a
        // reference to a form is overwritten.
        objects.setEntryText("/DSz", createDsBlankForm(m_pdf, m_log));
        isModified = true;
        return m_resources.addOrUpdateSubDict("/XObject", objects, m_log) || logPdfParseError(m_log, 63815);
    }

private:
    bool findOrAddDocEncoding(const _qvPdfN2& appearance, std::string& encoding) {
        LogContextExitor context(m_log, "checkAddUpdateDocEncoding");
        _qvPdfDict encodings;
        m_resources.getSubDictionary(m_pdf, "/Encoding", encodings, m_log);
        // An encoding already there is used whatever its code page, as only ASCII text gets this
        // far.
        if (const auto* known = encodings.findEntry("/PDFDocEncoding")) {
            encoding = known->value;
            return !encoding.empty() || logPdfParseError(m_log, 63781);
        }
        encoding = createSigTextEncoding(m_pdf, appearance.codePage());
        encodings.appendEntry("/PDFDocEncoding", encoding);
        isModified = true;
        return m_resources.addOrUpdateSubDict("/Encoding", encodings, m_log);
    }

    _qvPdf& m_pdf;
    _qvPdfDict& m_resources;
    LogBase& m_log;
};

// The text of an array with a reference more. An array that cannot be read counts as empty.
bool appendField(_qvPdf& pdf, _qvPdfDict& form, PdfRef field, LogBase& log) {
    // Only a work object in which the text is built. It is not queued; the finished array goes
    // straight into the form's dictionary.
    const auto fields = pdf.newPdfDataObject(PdfKind::array, "[]");
    if (form.hasKey("/Fields")) {
        StringBuffer text;
        const auto existing = form.getKeyObj(pdf, "/Fields", log);
        // Going on here would write a form that has lost its older fields. The list starts empty
        // only if there is no /Fields or no object is found for it.
        if (existing && !existing->getArrayText(pdf, text, log)) return logPdfParseError(log, 68274);
        if (existing) fields->value.takeSb(text);
    }
    if (!fields->appendRefToArray(field, log)) return logPdfParseError(log, 68273);
    form.setEntryText("/Fields", fields->value.text());
    return true;
}

// Whether readers can show all fields without making a look for them. An empty signature has none to make. Where there
// is a value, the look may still be that of an older one: many programs that fill in forms leave it as it was.
bool haveAppearances(_qvPdf& pdf, const std::vector<PdfRef>& fields, std::string type, std::set<uint32_t>& seen,
                     int depth, LogBase& log) {
    // Bounds the recursion. The answer false leaves /NeedAppearances in place.
    if (depth > 50) return false;
    for (const PdfRef ref : fields) {
        // The set is shared by the whole walk, so a field listed twice, or a /Kids loop back to a
        // parent, is looked at once.
        if (!seen.insert(ref.number).second) continue;
        const auto object = pdf.fetchPdfObject(ref, log);
        const _qvPdfDict* const field = object ? object->loadDictionary(pdf, log) : nullptr;
        if (!field) continue;
        StringBuffer ownType;
        std::vector<PdfRef> kids;
        // /FT can be inherited: a kid without its own takes the type handed down from its parent.
        std::string fieldType = field->getDictName(pdf, "/FT", ownType, log) ? std::string(ownType.view()) : type;
        if (fieldType != "/Sig" && field->hasKey("/V")) return false;
        // A field with kids is judged by them and needs no /AP itself. A text field without /V
        // passes if both its kids have /AP, and fails if one lacks it. With empty or unreadable
        // /Kids it is judged like a field without kids.
        if (field->hasKey("/Kids") && field->getDictArrayOfRefs(pdf, "/Kids", kids, log) && !kids.empty()) {
            if (!haveAppearances(pdf, kids, fieldType, seen, depth + 1, log)) return false;
        } else if (fieldType != "/Sig" && !field->hasKey("/AP")) {
            return false;
        }
    }
    return true;
}

}  // namespace

// True means that the dictionary was changed and has to be written. A flag that is absent,
// unreadable or false gives false and stays as it is.
bool removeNeedAppearances(_qvPdf& pdf, _qvPdfDict& form, LogBase& log) {
    bool needed = false;
    if (!form.hasKey("/NeedAppearances") || !form.getDictBool(pdf, "/NeedAppearances", needed, log) || !needed)
        return false;
    std::vector<PdfRef> fields;
    std::set<uint32_t> seen;
    if (form.hasKey("/Fields") &&
        (!form.getDictArrayOfRefs(pdf, "/Fields", fields, log) || !haveAppearances(pdf, fields, {}, seen, 0, log))) {
        log.LogInfo(
            "Some viewers may not show the signature: the form has /NeedAppearances, which its other fields need.");
        return false;
    }
    form.removeEntry("/NeedAppearances");
    return true;
}

// On false the catalog may already refer to a form that was not queued, so it must not be written
// then.
bool addOrUpdateAcroformForSig(_qvPdf& pdf, _qvPdfIndirectObj3& catalog, bool invisible, PdfRef field,
                               const _qvPdfN2& appearance, StringBuffer& font, LogBase& log) {
    LogContextExitor context(log, "addOrUpdateAcroformForSig");
    font.clear();
    _qvPdfDict* const root = catalog.loadDictionary(pdf, log);
    if (!root) return logPdfParseError(log, 63771);
    Ref<_qvPdfIndirectObj3> form;
    _qvPdfDict resources;
    if (const auto existing = root->getKeyObj(pdf, "/AcroForm", log)) {
        form = existing->cloneToIndirect(pdf, log);
        if (!form) return logPdfParseError(log, 63770);
    } else {
        form = pdf.newPdfDataObject(PdfKind::dictionary, "<<>>");
        // Other fields may come later. They find here what most forms have.
        const std::string encoding = createSigTextEncoding(pdf, appearance.codePage());
        const std::string helvetica = createHelvFont(pdf, encoding, appearance.codePage());
        const std::string dingbats = add(
            pdf,
            pdf.newPdfDataObject(PdfKind::dictionary, "<</BaseFont/ZapfDingbats/Name/ZaDb/Subtype/Type1/Type/Font>>"));
        resources.appendEntry("/Encoding", "<</PDFDocEncoding " + encoding + ">>");
        resources.appendEntry("/Font", "<</Helv " + helvetica + "/ZaDb " + dingbats + ">>");
        // With the font set, findOrAddFont is skipped below. This one was made for the
        // appearance's code page, so it serves other than ASCII letters too.
        font.setString(helvetica);
    }
    // A form that stood in the catalog itself has become an object.
    root->setEntryText("/AcroForm", form->ref.text());
    _qvPdfDict* const dictionary = form->loadDictionary(pdf, log);
    if (!dictionary) return logPdfParseError(log, 63771);
    // The size 0 lets the reader choose one that fits, and "0 g" is black.
    dictionary->addEntryIfAbsent("/DA", "(/Helv 0 Tf 0 g)");
    // A form just made has no /DR yet, so the resources filled above stay.
    if (dictionary->hasKey("/DR") && !dictionary->getSubDictionary(pdf, "/DR", resources, log))
        return logPdfParseError(log, 63780);

    DefaultResources changed(pdf, resources, log);
    changed.isModified = !dictionary->hasKey("/DR");
    if (font.isEmpty() && !changed.findOrAddFont(appearance, font)) return false;
    if (!invisible && !changed.addBlankForm()) return false;
    if (changed.isModified) {
        log.LogInfo("Adding or updating /AcroForm/DR...");
        if (!dictionary->addOrUpdateSubDict("/DR", resources, log)) return logPdfParseError(log, 63779);
    }
    // Comes before appendField, so only the fields that the form had already are weighed.
    if (!invisible) removeNeedAppearances(pdf, *dictionary, log);
    // Both flag bits of the PDF standard: 1 says that there are signatures, 2 that the file may
    // only be appended to.
    dictionary->setEntryUInt("/SigFlags", 3);
    if (!appendField(pdf, *dictionary, field, log)) return false;
    pdf.objectsToWrite.push_back(form);
    return true;
}

bool getAcroformFontRefForSig(_qvPdf& pdf, _qvPdfIndirectObj3& catalog, const _qvPdfN2& appearance, StringBuffer& font,
                              LogBase& log) {
    LogContextExitor context(log, "getAcroformFontRefForSig");
    font.clear();
    _qvPdfDict* const root = catalog.loadDictionary(pdf, log);
    _qvPdfDict form, resources, fonts;
    // The test changes only a local copy. The form is cloned and queued only if the entry really
    // goes.
    if (root && root->getSubDictionary(pdf, "/AcroForm", form, log) && removeNeedAppearances(pdf, form, log)) {
        const auto existing = root->getKeyObj(pdf, "/AcroForm", log);
        const auto changed = existing ? existing->cloneToIndirect(pdf, log) : nullptr;
        _qvPdfDict* const dictionary = changed ? changed->loadDictionary(pdf, log) : nullptr;
        if (!dictionary) return logPdfParseError(log, 63770);
        dictionary->removeEntry("/NeedAppearances");
        root->setEntryText("/AcroForm", changed->ref.text());
        pdf.objectsToWrite.push_back(changed);
    }
    // Read again, because /AcroForm may now refer to the clone.
    form.clear();
    const bool found = !appearance.isNonAscii() && root && root->getSubDictionary(pdf, "/AcroForm", form, log) &&
                       form.getSubDictionary(pdf, "/DR", resources, log) &&
                       resources.getSubDictionary(pdf, "/Font", fonts, log) &&
                       findFont(fonts, {"/MyriadPro-Regular", "/Helv", "/ArialMT", "/CourierStd"}, font);
    // The new font is not entered in the form's /DR; the caller just gets its reference.
    return found || font.setString(
                        createHelvFont(pdf, createSigTextEncoding(pdf, appearance.codePage()), appearance.codePage()));
}

Ref<_qvPdfIndirectObj3> createJpgImageResource(_qvPdf& pdf, const DataBuffer& jpeg, uint32_t& width, uint32_t& height,
                                               LogBase& log) {
    LogContextExitor context(log, "createJpgImageResource");
    width = height = 0;
    DataBuffer bare;
    JpegInfo info;
    if (jpeg.isEmpty()) {
        log.LogError("JPEG is empty.");
        return nullptr;
    }
    // The size and colours are read from the stripped copy, which is the one that gets embedded.
    // On failure width and height stay 0.
    if (!writeJpegWithoutMetaData(jpeg.bytes(), bare, log) || !getJpegInfo(bare.bytes(), info, log)) {
        log.LogError("Unable to parse JPEG.");
        return nullptr;
    }
    width = uint32_t(info.width);
    height = uint32_t(info.height);
    auto image = pdf.newStreamObject(bare.bytes(), false);
    _qvPdfDict& dictionary = *image->loadDictionary(pdf, log);
    // The JPEG data go in as they are, since /DCTDecode is PDF's own JPEG filter.
    dictionary.appendEntry("/Filter", "/DCTDecode");
    dictionary.appendEntry("/Type", "/XObject");
    dictionary.appendEntry("/Subtype", "/Image");
    dictionary.setEntryUInt("/Height", height);
    dictionary.setEntryUInt("/Width", width);
    dictionary.setEntryUInt("/BitsPerComponent", uint32_t(info.bitsPerComponent));
    // Whatever is neither 1 nor 4 components counts as RGB.
    dictionary.appendEntry("/ColorSpace", info.numComponents == 1   ? "/DeviceGray"
                                          : info.numComponents == 4 ? "/DeviceCMYK"
                                                                    : "/DeviceRGB");
    return image;
}

}  // namespace quarvel
