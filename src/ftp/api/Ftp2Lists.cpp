#include "ftp/api/Ftp2Call.h"

// Whole listings. These are fetched anew each time.

namespace quarvel {

template <class Fetch>
bool ClsFtp2::fetchText(const char* method, const XString& pattern, XString& out, ProgressEvent* progress,
                        Fetch fetch) {
    Call call(*this, method, progress);
    StringBuffer text;
    const bool success = call.run([&](auto& engine, auto& io, auto& log) {
        call.logServerInfo();
        call.prepareData();
        log.LogDataSb("dirListingCharset", engine.settings.dirListingCharset);
        log.LogDataX("pattern", pattern);
        return (engine.*fetch)(pattern, text, io, log);
    });
    out.takeUtf8Sb(text);
    return success;
}

bool ClsFtp2::GetTextDirListing(const XString& pattern, XString& listing, ProgressEvent* progress) {
    return fetchText("GetTextDirListing", pattern, listing, progress, &_qvFtp2::fetchRawDirListing);
}

bool ClsFtp2::GetXmlDirListing(const XString& pattern, XString& xml, ProgressEvent* progress) {
    return fetchText("GetXmlDirListing", pattern, xml, progress, &_qvFtp2::buildXmlDirListing);
}

bool ClsFtp2::NlstXml(const XString& pattern, XString& xml, ProgressEvent* progress) {
    return fetchText("NlstXml", pattern, xml, progress, &_qvFtp2::buildNlstXml);
}

}  // namespace quarvel
