#include "pdf/PdfAppearance.h"

#include <algorithm>
#include <optional>

#include "core/LogBase.h"
#include "pdf/PdfForm.h"
#include "pdf/PdfIcons.h"
#include "pdf/PdfOptions.h"
#include "pdf/PdfText.h"

namespace quarvel {

namespace {

// A rectangle by its edges, whichever corners name it.
struct Box {
    double left = 0, bottom = 0, right = 0, top = 0;

    double width() const { return right - left; }
    double height() const { return top - bottom; }
    bool contains(double x, double y) const { return x >= left && x <= right && y >= bottom && y <= top; }
    bool contains(const Box& box) const { return contains(box.left, box.bottom) && contains(box.right, box.top); }
    bool overlaps(const Box& box) const {
        return left < box.right && box.left < right && bottom < box.top && box.bottom < top;
    }
};
bool readBox(_qvPdf& pdf, const _qvPdfDict& dictionary, TextView key, Box& out, LogBase& log) {
    if (!dictionary.hasKey(key)) return false;
    _qvPdfDict found = dictionary;
    if (dictionary.getEntryType(key) == PdfKind::reference) {
        StringBuffer text;
        const auto value = dictionary.dict_getDictIndirectObjRef(pdf, key, log);
        if (!value || value->kind != PdfKind::array || !value->getArrayText(pdf, text, log)) return false;
        found.setEntryText(key, text);
    }
    std::vector<double> r;
    if (!found.getDictArrayFloatValues(key, 4, r, log) || r.size() < 4) return false;
    out = {std::min(r[0], r[2]), std::min(r[1], r[3]), std::max(r[0], r[2]), std::max(r[1], r[3])};
    return true;
}

// Where most pages end when nothing is said
constexpr Box letterPage{0, 0, 612, 792};

// What a page has, or inherits.
template <class Read>
bool readInherited(_qvPdf& pdf, const _qvPdfPage& page, const Read& read, LogBase& log) {
    Ref<_qvPdfIndirectObj> node = page.object;
    for (int depth = 0; node && depth < 200; ++depth) {
        const _qvPdfDict* const dictionary = node->loadDictionary(pdf, log);
        if (!dictionary) return false;
        if (read(*dictionary)) return true;
        node = dictionary->hasKey("/Parent") ? dictionary->dict_getDictIndirectObjRef(pdf, "/Parent", log) : nullptr;
    }
    return false;
}

// The part of the page that is to be seen: no more than there is of it.
Box visibleBox(_qvPdf& pdf, const _qvPdfPage& page, LogBase& log) {
    Box media = letterPage, crop;
    const auto read = [&](TextView key, Box& out) {
        return readInherited(
            pdf, page, [&](const _qvPdfDict& node) { return readBox(pdf, node, key, out, log); }, log);
    };
    read("/MediaBox", media);
    if (!read("/CropBox", crop)) return media;
    const Box both{std::max(media.left, crop.left), std::max(media.bottom, crop.bottom),
                   std::min(media.right, crop.right), std::min(media.top, crop.top)};
    return both.width() > 0 && both.height() > 0 ? both : media;
}

// A page can be shown turned. Signatures are placed as its reader sees it.
class PageTurn {
public:
    PageTurn(_qvPdf& pdf, const _qvPdfPage& page, LogBase& log) {
        int32_t degrees = 0;
        readInherited(
            pdf, page,
            [&](const _qvPdfDict& node) {
                return node.hasKey("/Rotate") && node.getDictInt(pdf, "/Rotate", degrees, log);
            },
            log);
        m_quarters = ((degrees / 90) % 4 + 4) % 4;
    }
    bool isTurned() const { return m_quarters != 0; }
    Box toView(const Box& box) const { return turn(box, m_quarters); }
    Box toPage(const Box& box) const { return turn(box, 4 - m_quarters); }
    // What turns a drawing so that it stands upright
    TextView matrix() const {
        return m_quarters == 1 ? "[0 1 -1 0 0 0]" : m_quarters == 2 ? "[-1 0 0 -1 0 0]" : "[0 -1 1 0 0 0]";
    }

private:
    // Clockwise around the origin
    static Box turn(Box box, int quarters) {
        for (int i = 0; i < quarters % 4; ++i) box = {box.bottom, -box.right, box.top, -box.left};
        return box;
    }
    int m_quarters = 0;
};

// The signature fields on a page
std::vector<Ref<_qvPdfIndirectObj>> findSigAnnotations(_qvPdf& pdf, const _qvPdfPage& page, LogBase& log) {
    std::vector<Ref<_qvPdfIndirectObj>> found;
    std::vector<PdfRef> refs;
    const _qvPdfDict& dictionary = *page.object->loadDictionary(pdf, log);
    if (!dictionary.hasKey("/Annots")) return found;
    if (!dictionary.getDictArrayOfRefs(pdf, "/Annots", refs, log)) logPdfParseError(log, 89401);
    for (const PdfRef ref : refs) {
        auto annotation = pdf.fetchPdfObject(ref, log);
        if (!annotation || annotation->kind != PdfKind::dictionary) continue;
        const _qvPdfDict* const entries = annotation->loadDictionary(pdf, log);
        if (entries && entries->entryEquals("/FT", "/Sig")) found.push_back(std::move(annotation));
    }
    return found;
}

class SignatureWidget {
public:
    SignatureWidget(_qvPdf& pdf, const PdfNewSignature& signature, LogBase& log)
        : m_pdf(pdf), m_signature(signature), m_options(signature.options), m_log(log) {}

    bool run() {
        m_invisible = m_options.flag("invisibleSignature");
        m_fills = m_options.flag("appearance.fillUnsignedSignatureField");
        if (!m_signature.page.object) return logPdfParseError(m_log, 63001);
        if (!m_signature.page.object->loadDictionary(m_pdf, m_log)) return logPdfParseError(m_log, 63002);
        m_annotations = findSigAnnotations(m_pdf, m_signature.page, m_log);
        if (!(m_fills ? takeField() : makeField())) return false;
        setEntries();
        if (!(m_invisible ? hide() : show())) return false;
        m_pdf.objectsToWrite.push_back(m_widget);
        if (m_field != m_widget) m_pdf.objectsToWrite.push_back(m_field);
        return true;
    }

private:
    StringBuffer decimal(TextView path, TextView usual) const {
        StringBuffer value = m_options.text(path, usual);
        return value.isDecimalNumber(true) ? value : StringBuffer(usual);
    }

    // The field, which is also the place where the signature is to be seen
    bool makeField() {
        m_field = m_widget = m_pdf.newPdfDataObject(PdfKind::dictionary, "<<>>");
        const _qvPdfDict& page = *m_signature.page.object->loadDictionary(m_pdf, m_log);
        const auto annotations = m_pdf.newPdfDataObject(PdfKind::array, "[]");
        if (page.hasKey("/Annots")) {
            StringBuffer existing;
            const auto array = page.getKeyObj(m_pdf, "/Annots", m_log);
            if (!array || !array->getArrayText(m_pdf, existing, m_log)) return logPdfParseError(m_log, 63005);
            annotations->value.takeSb(existing);
        }
        if (!annotations->appendRefToArray(m_widget->ref, m_log)) return logPdfParseError(m_log, 63006);
        const auto copy = m_signature.page.object->cloneToIndirect(m_pdf, m_log);
        if (!copy) return logPdfParseError(m_log, 63008);
        copy->loadDictionary(m_pdf, m_log)->setEntryText("/Annots", annotations->ref.text());
        m_pdf.objectsToWrite.insert(m_pdf.objectsToWrite.end(), {copy, annotations});

        // Documents without signatures begin with number 2.
        const std::string label = m_options.text("sigTextLabel", "").getString();
        if (!m_signature.signatures.hasFieldNamed(label)) m_name = label;
        for (size_t i = label.empty() ? m_signature.signatures.signedFields().size() + 2 : 2; m_name.empty(); ++i) {
            const std::string name = (label.empty() ? "Signature" : label) + std::to_string(i);
            if (!m_signature.signatures.hasFieldNamed(name)) m_name = name;
        }
        return true;
    }

    bool takeField() {
        const auto& fields = m_signature.signatures.unsignedFields();
        if (fields.empty()) return logPdfParseError(m_log, 63773);
        const auto copy = [this](PdfRef ref) {
            const auto object = m_pdf.fetchPdfObject(ref, m_log);
            if (!object) logPdfParseError(m_log, 63774);
            auto made = object ? object->cloneToIndirect(m_pdf, m_log) : nullptr;
            return made && made->loadDictionary(m_pdf, m_log) ? made : nullptr;
        };
        m_field = copy(fields[0].field);
        m_widget = fields[0].widget == fields[0].field ? m_field : copy(fields[0].widget);
        m_name = fields[0].name;
        if (!m_field || !m_widget) return logPdfParseError(m_log, 63775);
        m_field->loadDictionary(m_pdf, m_log)->logDictEntries("existingAnnot", m_log);
        return true;
    }

    void setEntries() {
        _qvPdfDict& field = *m_field->loadDictionary(m_pdf, m_log);
        _qvPdfDict& widget = *m_widget->loadDictionary(m_pdf, m_log);
        widget.addEntryIfAbsent("/P", m_signature.page.object->ref.text());
        if (m_fills) field.removeEntry("/TU");
        const uint32_t flags =
            (m_options.flag("annotReadOnly") ? 196 : 132) + (m_options.flag("annotLockedContents") ? 512 : 0);
        widget.addEntryIfAbsent("/F", std::to_string(flags));
        // Some readers look at the widget alone, also where the field is another object.
        for (_qvPdfDict* const each : {&field, &widget}) {
            each->setEntryText("/FT", "/Sig");
            each->setEntryText("/V", m_signature.dictionary.text());
        }
        const std::string name(utf8ToPdfString(m_name, PdfCharset::ascii).view());
        const bool locksAll = m_options.flag("lockAfterSigning");
        if (locksAll || m_options.flag("lockSigAfterSigning")) {
            field.setEntryUInt("/Ff", 1);
            field.setEntryText("/Lock", locksAll ? "<</Action/All/P 1/Type/SigFieldLock>>"
                                                 : "<</Action/Include/Fields[" + name + "]/Type/SigFieldLock>>");
        }
        widget.addEntryIfAbsent("/Subtype", "/Widget");
        if (!m_fills) field.addEntryIfAbsent("/T", name);
        widget.setEntryText("/Type", "/Annot");
        widget.addEntryIfAbsent("/MK", "<<>>");
    }

    bool hide() {
        m_widget->loadDictionary(m_pdf, m_log)->setEntryText("/Rect", "[0 0 0 0]");
        StringBuffer font;
        return m_fills ||
               addOrUpdateAcroformForSig(m_pdf, m_signature.catalog, true, m_field->ref, m_look, font, m_log) ||
               logPdfParseError(m_log, 63027);
    }

    bool show() {
        _qvPdfDict& widget = *m_widget->loadDictionary(m_pdf, m_log);
        std::string defaultLook;
        if (!m_fills) {
            defaultLook = findDefaultLook();
            widget.setEntryText("/DA", defaultLook);
        }
        Box old;
        const PageTurn turn(m_pdf, m_signature.page, m_log);
        const bool keepsPlace = m_fills && readBox(m_pdf, widget, "/Rect", old, m_log);
        old = turn.toView(old);
        readLook(keepsPlace ? &old : nullptr);
        const Place place = readPlace(turn);
        if (m_look.autoWidth != m_look.autoHeight) {
            // The page ends what has no end of its own.
            if (m_look.autoHeight) m_look.boxHeight = pageBox().top;
            if (m_look.autoWidth) m_look.boxWidth = pageBox().right - place.x.doubleValue();
            m_look.autoWidth = m_look.autoHeight = false;
        }
        // Nobody is to find a picture in the file that is not to be seen.
        if (!m_signature.jpeg.isEmpty() && m_look.hasImage && m_look.iconName.isEmpty()) {
            m_image = createJpgImageResource(m_pdf, m_signature.jpeg, m_look.aspectWidth, m_look.aspectHeight, m_log);
            if (!m_image) return logPdfParseError(m_log, 63798);
            m_pdf.objectsToWrite.push_back(m_image);
        }
        StringBuffer font;
        if (!(m_fills
                  ? getAcroformFontRefForSig(m_pdf, m_signature.catalog, m_look, font, m_log)
                  : addOrUpdateAcroformForSig(m_pdf, m_signature.catalog, false, m_field->ref, m_look, font, m_log)))
            return logPdfParseError(m_log, m_fills ? 63067 : 63027);
        if (m_log.isVerbose()) m_log.LogDataSb("fontRef", font);
        m_look.useMyriadWidths = defaultLook.find("Myriad") != std::string::npos;
        m_look.doN2Calcs(m_log);

        StringBuffer rectangle("[");
        const double w = m_look.boxWidth, h = m_look.boxHeight;
        if (keepsPlace) {
            // A field keeps its upper left corner.
            const double bottom = old.bottom + std::max(old.height() - h, 0.0);
            const Box box = turn.toPage({old.left, bottom, old.left + w + 1, bottom + h - 1});
            appendPdfNumbers({box.left, box.bottom, box.right, box.top}, 2, rectangle);
        } else if (turn.isTurned()) {
            const auto [x, y] = findCorner(place, turn);
            Box box = turn.toPage({x, y - h - 1, x + w + 1, y});
            // Numbers are places on the page itself.
            if (place.pageX) box = {*place.pageX, box.bottom, *place.pageX + box.width(), box.top};
            if (place.pageY) box = {box.left, *place.pageY - box.height(), box.right, *place.pageY};
            appendPdfNumbers({box.left, box.bottom, box.right, box.top}, 2, rectangle);
        } else {
            const auto [x, y] = findCorner(place, turn);
            appendPdfNumbers({x, y}, 1, rectangle);
            rectangle.appendChar(' ');
            appendPdfNumbers({x + w + 1, y - h - 1}, 2, rectangle);
        }
        rectangle.appendChar(']');
        widget.setEntryText("/Rect", rectangle);
        widget.setEntryText("/AP", "<</N " + drawLayers(font, turn) + ">>");
        return true;
    }

    // As other signatures on the page have it
    std::string findDefaultLook() {
        if (!m_annotations.empty()) {
            const auto* const known = m_annotations[0]->loadDictionary(m_pdf, m_log)->findEntry("/DA");
            if (known && known->value.starts_with('(')) {
                if (m_log.isVerbose()) m_log.LogData("useExisting_DA", known->value);
                return known->value;
            }
        }
        if (m_log.isVerbose()) m_log.LogInfo("Using /Helvetica for /DA.");
        return "(/Helvetica 0 Tf 0 Tz 0 g)";
    }

    void readLook(const Box* old) {
        const StringBuffer width = m_options.text("appearance.width", "auto"),
                           height = m_options.text("appearance.height", "auto");
        m_look.autoWidth = !old && width.equalsNoCase("auto");
        m_look.autoHeight = !old && height.equalsNoCase("auto");
        m_look.boxWidth = m_look.autoWidth ? 0 : std::max(old ? old->width() : width.doubleValue(), 20.0);
        m_look.boxHeight = m_look.autoHeight ? 0 : std::max(old ? old->height() : height.doubleValue(), 14.0);
        if (m_look.autoHeight) m_look.fontSize = decimal("appearance.fontScale", "12.0").doubleValue();

        const StringBuffer image = m_options.text("appearance.image", "");
        if (!image.isEmpty()) {
            m_look.hasImage = true;
            const StringBuffer place = m_options.text("appearance.imagePlacement", "left");
            m_look.placement = place.equalsNoCase("right")    ? _qvPdfN2::Placement::right
                               : place.equalsNoCase("center") ? _qvPdfN2::Placement::center
                                                              : _qvPdfN2::Placement::left;
            m_look.opacity = int(std::min(decimal("appearance.imageOpacity", "100").doubleValue(), 100.0));
            if (const PdfIcon* const icon = findPdfIcon(image)) {
                m_look.iconName.setString(icon->name);
                m_look.aspectWidth = icon->aspectWidth;
                m_look.aspectHeight = icon->aspectHeight;
            }
        }
        const int lines = m_options.count("appearance.text");
        if (lines == 0) m_look.textLines = {"cert_cn", "current_dt"};
        for (int i = 0; i < lines; ++i)
            m_look.textLines.push_back(m_options.line("appearance.text[" + std::to_string(i) + "]"));
        m_look.doTextSubstitutions(m_signature.time, m_signature.signer, m_log);
    }

    // Words, or numbers of the widget's left and upper edge
    struct Place {
        StringBuffer x, y;
        std::optional<double> pageX, pageY;  // numbers of the application, on a page that is shown turned
        bool isBesideOthers = false;
    };
    Place readPlace(const PageTurn& turn) {
        Place place{m_options.text("appearance.x", "left"), m_options.text("appearance.y", "top"), {}, {}, false};
        const auto takeNumber = [&](StringBuffer& text, TextView word, std::optional<double>& number) {
            if (!turn.isTurned() || !text.isDecimalNumber(true)) return;
            number = text.doubleValue();
            text.setString(word);
        };
        takeNumber(place.x, "left", place.pageX);
        takeNumber(place.y, "top", place.pageY);
        Box lowest, last;
        for (const auto& annotation : m_annotations) {
            Box box;
            if (m_signature.signatures.signedFields().empty() ||
                !readBox(m_pdf, *annotation->loadDictionary(m_pdf, m_log), "/Rect", box, m_log))
                continue;
            if (box.width() <= 0 || box.height() <= 0) continue;  // it is invisible
            box = turn.toView(box);
            if (m_others.empty() || box.bottom < lowest.bottom) lowest = box;
            if (m_others.empty() || box.right > last.right) last = box;
            m_others.push_back(box);
        }
        const bool found = !m_others.empty();
        const auto put = [&place](double x, double y) {
            place.x.clear();
            place.y.clear();
            appendPdfNumbers({x}, 1, place.x);
            appendPdfNumbers({y}, 1, place.y);
            place.isBesideOthers = true;
        };
        if (place.y.equalsNoCase("under") || place.y.equalsNoCase("after")) {
            if (found)
                put(lowest.left, lowest.bottom);
            else
                place.y.setString("top");
        }
        if (place.x.equalsNoCase("after")) {
            if (found && (last.right > 0 || turn.isTurned()))
                put(last.right, last.top);
            else
                place.x.setString("left");
        }
        return place;
    }

    // The page as long as nothing else is known: where its own /CropBox ends
    Box pageBox() {
        Box box = letterPage;
        readBox(m_pdf, *m_signature.page.object->loadDictionary(m_pdf, m_log), "/CropBox", box, m_log);
        return {0, 0, box.right, box.top};
    }

    std::pair<double, double> findCorner(const Place& place, const PageTurn& turn) {
        const double marginX = m_options.text("appearance.margin_x", "10.0").doubleValue();
        const double marginY = m_options.text("appearance.margin_y", "20.0").doubleValue();
        const double w = m_look.boxWidth, h = m_look.boxHeight;
        const auto within = [&](const Box& page) {
            double x = place.x.doubleValue(), y = place.y.doubleValue();
            if (place.x.equalsNoCase("left")) x = page.left + marginX;
            if (place.x.equalsNoCase("right")) x = std::max(page.right - marginX - w, page.left + 2);
            if (place.x.equalsNoCase("middle")) x = std::max(page.left + (page.width() - w) / 2, page.left + 2);
            // Also for words that name no place: 0 would be below the page.
            if (y == 0 && !place.y.isDecimalNumber(true)) y = page.top - marginY;
            if (place.y.equalsNoCase("bottom")) y = page.bottom + h + marginY;
            return std::pair(x, y);
        };
        const auto corner = within(pageBox());
        const Box visible = turn.toView(visibleBox(m_pdf, m_signature.page, m_log));
        const auto boxAt = [&](double x, double y) { return Box{x, y - h, x + w, y}; };
        if (!turn.isTurned() && visible.contains(boxAt(corner.first, corner.second))) return corner;
        const auto [x, y] = within(visible);
        if (!place.isBesideOthers || visible.contains(boxAt(x, y))) return {x, y};

        // Where the page ends: under another signature that has room there, else in a column of their own.
        const auto isFree = [&](const Box& box) {
            return visible.contains(box) &&
                   std::ranges::none_of(m_others, [&](const Box& other) { return other.overlaps(box); });
        };
        double right = visible.left;
        int tries = 500;  // more signatures are on no real page
        for (const Box& other : m_others) {
            if (tries-- > 0 && isFree(boxAt(other.left, other.bottom))) return {other.left, other.bottom};
            right = std::max(right, other.right);
        }
        if (isFree(boxAt(right, visible.top - marginY))) return {right, visible.top - marginY};
        return {std::max(std::min(x, visible.right - w - 1), visible.left),
                std::min(std::max(y, visible.bottom + h + 1), visible.top)};
    }

    // The drawing has the layers that readers expect of a signature: the first one with the image, the other one with
    // the text. Gives the reference of the outermost.
    std::string drawLayers(const StringBuffer& font, const PageTurn& turn) {
        StringBuffer image, text, inner("[0 0 "), whole("[0 0 "), outer("[0 0 ");
        appendPdfNumbers({m_look.boxWidth - 2, m_look.boxHeight - 2}, 2, inner);
        appendPdfNumbers({m_look.boxWidth + 1, m_look.boxHeight + 1}, 2, outer);
        appendPdfNumbers({m_look.boxWidth, m_look.boxHeight}, 2, whole);
        inner.appendChar(']');
        whole.appendChar(']');
        outer.appendChar(']');
        m_look.generateN0Ops(image, m_log);
        m_look.generateN2Ops(text, m_log);

        std::string imageResources = "<<";
        if (m_look.hasImage) {
            if (m_image) imageResources += "/XObject<</Im0 " + std::string(m_image->ref.text().view()) + ">>";
            if (m_look.opacity < 100) {
                StringBuffer opacity;
                appendPdfNumbers({m_look.opacity / 100.0}, 2, opacity);
                const std::string value(opacity.view());
                imageResources += "/ExtGState<</GS0<</CA " + value + "/Type/ExtGState/ca " + value + ">>>>";
            }
        }
        const std::string n0 = addLayer(image, true, inner, imageResources + ">>");
        const std::string n2 =
            addLayer(text, true, whole, "<</Font<</T1_0 " + std::string(font.view()) + ">>/ProcSet[/PDF/Text]>>");
        const std::string frame = addLayer("q 1 0 0 1 0 0 cm /n0 Do Q\nq 1 0 0 1 0 0 cm /n2 Do Q\n", false, outer,
                                           "<</XObject<</n0 " + n0 + "/n2 " + n2 + ">>>>");
        return addLayer("/FRM Do", false, outer, "<</XObject<</FRM " + frame + ">>>>",
                        turn.isTurned() ? turn.matrix() : TextView());
    }

    std::string addLayer(TextView content, bool compress, TextView box, TextView resources, TextView matrix = {}) {
        const auto layer =
            m_pdf.newStreamObject({reinterpret_cast<const uint8_t*>(content.data()), content.size()}, compress);
        _qvPdfDict& dictionary = *layer->loadDictionary(m_pdf, m_log);
        dictionary.appendEntry("/BBox", box);
        if (!matrix.empty()) dictionary.appendEntry("/Matrix", matrix);
        dictionary.appendEntry("/Resources", resources);
        dictionary.appendEntry("/Subtype", "/Form");
        dictionary.appendEntry("/Type", "/XObject");
        m_pdf.objectsToWrite.push_back(layer);
        return std::string(layer->ref.text().view());
    }

    _qvPdf& m_pdf;
    const PdfNewSignature& m_signature;
    const PdfOptions m_options;
    LogBase& m_log;
    bool m_invisible = false, m_fills = false;
    std::vector<Ref<_qvPdfIndirectObj>> m_annotations;  // signature fields on the page
    std::vector<Box> m_others;                          // where they are to be seen, as its reader sees it
    Ref<_qvPdfIndirectObj3> m_field, m_widget, m_image;
    std::string m_name;  // the full one
    _qvPdfN2 m_look;
};

}  // namespace

bool addVisualSignature(_qvPdf& pdf, const PdfNewSignature& signature, LogBase& log) {
    LogContextExitor context(log, "addVisualSignature");
    return SignatureWidget(pdf, signature, log).run();
}

}  // namespace quarvel
