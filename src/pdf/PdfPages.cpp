#include <algorithm>
#include <set>

#include "core/LogBase.h"
#include "pdf/PdfDocument.h"

// The pages of a document, in its tree.

namespace quarvel {

struct _qvPdf::PageWalk {
    size_t target;  // 0: all pages
    std::vector<PdfRef> found = {};
    std::set<uint32_t> entered = {};  // nodes; one that comes again would go on for ever
    size_t kidsLeft = 8'388'607;      // more objects no document has

    bool isDone() const { return target && found.size() >= target; }
};

bool _qvPdf::walkPageTree(size_t target, LogBase& log) {
    LogContextExitor context(log, "walkPageTree");
    if (m_allPagesWalked || (target && m_pages.size() >= target)) return true;
    _qvPdfDict root, tree;
    if (!getTrailerDictionary("/Root", root, log)) {
        log.LogInfo("No /Root");
        return true;
    }
    if (!root.getSubDictionary(*this, "/Pages", tree, log)) {
        log.LogInfo("No /Pages");
        return true;
    }
    std::vector<PdfRef> kids;
    if (!tree.getDictArrayOfRefs(*this, "/Kids", kids, log)) return fail(log, "No /Kids found in /Pages dictionary.");
    // Who asks for one page after the other gets more each time, since each walk begins at the root.
    PageWalk walk{target ? std::max(target, 2 * m_pages.size()) : 0};
    PdfRef top;
    if (root.getEntryType("/Pages") == PdfKind::reference && root.getDictRefNumbers("/Pages", top, log))
        walk.entered.insert(top.number);
    const bool success = walkKids(kids, 0, walk, log);
    if (walk.found.size() > m_pages.size()) m_pages = std::move(walk.found);
    if (!success) return false;
    m_allPagesWalked = walk.target == 0 || m_pages.size() < walk.target;
    return true;
}

bool _qvPdf::walkKids(const std::vector<PdfRef>& kids, int depth, PageWalk& walk, LogBase& log) {
    if (depth > 200) return false;
    for (const PdfRef kid : kids) {
        if (walk.isDone()) return true;
        if (walk.kidsLeft-- == 0) return fail(log, "Too many page tree nodes.");
        const auto object = fetchPdfObject(kid, log);
        if (!object && !mayTake(0)) return false;
        if (!object) continue;
        const _qvPdfDict* const node = object->loadDictionary(*this, log);
        if (!node) return fail(log, "Page tree node not a dictionary.");
        StringBuffer type;
        if (!node->getDictName(*this, "/Type", type, log)) return fail(log, "Page tree node missing /Type entry.");
        if (type.equals("/Page")) {
            walk.found.push_back(kid);
        } else if (type.equals("/Pages")) {
            if (!walk.entered.insert(kid.number).second) continue;
            std::vector<PdfRef> below;
            if (!node->getDictArrayOfRefs(*this, "/Kids", below, log))
                return fail(log, "No /Kids in /Pages dictionary.");
            if (!walkKids(below, depth + 1, walk, log)) return false;
        } else {
            log.LogDataSb("type", type);
            return fail(log, "Page tree node not /Page or /Pages");
        }
    }
    return true;
}

size_t _qvPdf::getNumPages(LogBase& log) {
    LogContextExitor context(log, "NumPages");
    LogNull silent;
    if (!m_allPagesWalked) walkPageTree(0, silent);
    if (!m_allPagesWalked) log.LogInfo("Not all pages walked yet.");
    return m_allPagesWalked ? m_pages.size() : 0;
}

Ref<_qvPdfIndirectObj> _qvPdf::getPageObject(int index, LogBase& log) {
    LogContextExitor context(log, "getPageObject");
    if (index < 0) {
        log.LogError("page index is negative.");
        return nullptr;
    }
    const auto at = size_t(index);
    if (at >= m_pages.size() && !walkPageTree(at + 1, log)) {
        log.LogError("Failed to walk the page tree to the desired page number.");
        return nullptr;
    }
    if (at >= m_pages.size()) {
        log.LogError("Page number too large.  The PDF document does not have that many pages.");
        return nullptr;
    }
    auto page = fetchPdfObject(m_pages[at], log);
    if (!page) log.LogError("No page object found.");
    return page;
}

bool _qvPdf::getPage(PdfRef ref, _qvPdfPage& page, LogBase& log) {
    LogContextExitor context(log, "getPage");
    auto object = fetchPdfObject(ref, log);
    if (object) return page.setPageObject(*this, std::move(object), log);
    log.LogError("No page object found.");
    log.LogDataUint32("objNum", ref.number);
    log.LogDataUint32("genNum", ref.generation);
    return false;
}

bool _qvPdfPage::setPageObject(_qvPdf& pdf, Ref<_qvPdfIndirectObj> page, LogBase& log) {
    if (page == object) return true;
    clearPage();
    if (!page) return true;
    const _qvPdfDict* const dictionary = page->loadDictionary(pdf, log);
    if (!dictionary) return logPdfParseError(log, 8440);
    if (dictionary->getSubDictionary(pdf, "/Resources", resources, log))
        resources.getSubDictionary(pdf, "/Font", fonts, log);
    object = std::move(page);
    return true;
}

void examinePageFonts(_qvPdf& pdf, _qvPdfIndirectObj& page, LogBase& log) {
    LogContextExitor context(log, "examinePageFonts");
    const _qvPdfDict* const dictionary = page.loadDictionary(pdf, log);
    _qvPdfDict resources, fonts;
    if (!dictionary || !dictionary->getSubDictionary(pdf, "/Resources", resources, log) ||
        !resources.getSubDictionary(pdf, "/Font", fonts, log))
        return;
    fonts.logDictEntries("font_dictionaries", log);
    size_t entriesLeft = 20'000;  // a log with more is of no use
    for (const auto& entry : fonts.entries()) {
        _qvPdfDict font;
        if (fonts.getSubDictionary(pdf, entry.key, font, log))
            font.logDictEntries("font", log);
        else
            logPdfParseError(log, 58203);
        entriesLeft -= std::min(entriesLeft, 1 + font.entries().size());
        if (entriesLeft == 0) break;
    }
}

}  // namespace quarvel
