#include "mail/api/Mht.h"

#include "bind/connection.h"

namespace quarvel {

// Keeps a web page with all that belongs to it in one document: a web archive (GetMHT, GetAndSaveMHT), which browsers
// open, or a mail (GetEML). UnpackMHT makes files of it again.
static constexpr Member own[] = {
    connectTimeout,
    preferIpv6,
    requireSslCertVerify,
    useIEProxy,
    abortCurrent,
    // A URL or a folder from which the references of given HTML and of local files lead on. Empty: the current folder
    // for HTML, the file's own for a file.
    property<&ClsMht::get_BaseUrl, &ClsMht::put_BaseUrl>("BaseUrl"),
    // A file to which the rewritten page goes, to look for mistakes. Empty: none.
    property<&ClsMht::get_DebugHtmlAfter, &ClsMht::put_DebugHtmlAfter>("DebugHtmlAfter"),
    // A file to which the page goes as it came. Empty: none.
    property<&ClsMht::get_DebugHtmlBefore, &ClsMht::put_DebugHtmlBefore>("DebugHtmlBefore"),
    // True lists each tag in the log.
    property<&ClsMht::get_DebugTagCleaning, &ClsMht::put_DebugTagCleaning>("DebugTagCleaning"),
    // False leaves images where they are: readers then fetch them from there. True at first.
    property<&ClsMht::get_EmbedImages, &ClsMht::put_EmbedImages>("EmbedImages"),
    // True takes in images from files alone, none from the web.
    property<&ClsMht::get_EmbedLocalOnly, &ClsMht::put_EmbedLocalOnly>("EmbedLocalOnly"),
    // Takes images and styles from the folders of AddCacheRoot where they are still fresh. The page itself always comes
    // anew.
    property<&ClsMht::get_FetchFromCache, &ClsMht::put_FetchFromCache>("FetchFromCache"),
    heartbeatMs,
    // Has no effect.
    property<&ClsMht::get_IgnoreMustRevalidate, &ClsMht::put_IgnoreMustRevalidate>("IgnoreMustRevalidate"),
    // Keeps in the cache, too, what servers forbid to keep.
    property<&ClsMht::get_IgnoreNoCache, &ClsMht::put_IgnoreNoCache>("IgnoreNoCache"),
    // True leaves out all scripts. Mails never have any.
    property<&ClsMht::get_NoScripts, &ClsMht::put_NoScripts>("NoScripts"),
    // Logs in by NTLM, with the members that begin with WebSite.
    property<&ClsMht::get_NtlmAuth, &ClsMht::put_NtlmAuth>("NtlmAuth"),
    // 0 to 2: folders within folders, for caches of many thousands of files.
    property<&ClsMht::get_NumCacheLevels, &ClsMht::put_NumCacheLevels>("NumCacheLevels"),
    property<&ClsMht::get_NumCacheRoots>("NumCacheRoots"),
    // False leaves out the scripts of pages that have a text for browsers without any (`<noscript>`), and shows that.
    // True at first.
    property<&ClsMht::get_PreferMHTScripts, &ClsMht::put_PreferMHTScripts>("PreferMHTScripts"),
    // An HTTP proxy, as in "proxy.example.com:8080". Empty: none.
    property<&ClsMht::get_Proxy, &ClsMht::put_Proxy>("Proxy"),
    property<&ClsMht::get_HttpProxyUsername, &ClsMht::put_HttpProxyUsername>("ProxyLogin"),
    property<&ClsMht::get_HttpProxyPassword, &ClsMht::put_HttpProxyPassword>("ProxyPassword"),
    // Seconds to wait for the next bytes, not for the whole page.
    property<&ClsMht::get_ReadTimeout, &ClsMht::put_ReadTimeout>("ReadTimeout"),
    // True unpacks each file to where its Content-Location says, within the folder, and leaves the page as it is. For
    // archives of local pages.
    property<&ClsMht::get_UnpackDirect, &ClsMht::put_UnpackDirect>("UnpackDirect"),
    // False has the unpacked page call its files by whole paths. True at first: the folder can be moved.
    property<&ClsMht::get_UnpackUseRelPaths, &ClsMht::put_UnpackUseRelPaths>("UnpackUseRelPaths"),
    // Keeps what comes in the folders of AddCacheRoot.
    property<&ClsMht::get_UpdateCache, &ClsMht::put_UpdateCache>("UpdateCache"),
    // True has the page call its images "cid:…", as mail programs want it that know no Content-Location.
    property<&ClsMht::get_UseCids, &ClsMht::put_UseCids>("UseCids"),
    // False leaves out the file names of images, by which some mail programs take them for attachments. True at first.
    property<&ClsMht::get_UseFilename, &ClsMht::put_UseFilename>("UseFilename"),
    // False, where UseFilename is false, too, does not mark images as a part of the text. True at first.
    property<&ClsMht::get_UseInline, &ClsMht::put_UseInline>("UseInline"),
    // The user, for a page that asks who it is. It goes to the page's own host alone; over plain HTTP only where the
    // server takes Digest or NTLM.
    property<&ClsMht::get_Login, &ClsMht::put_Login>("WebSiteLogin"),
    // The user's domain, for NTLM.
    property<&ClsMht::get_LoginDomain, &ClsMht::put_LoginDomain>("WebSiteLoginDomain"),
    property<&ClsMht::get_Password, &ClsMht::put_Password>("WebSitePassword"),
    // A folder in which images and styles are kept. Several share the load.
    method<&ClsMht::AddCacheRoot>("AddCacheRoot"),
    // A header field for all requests, also those to other hosts from which the page has its images: put no secret into
    // it.
    method<&ClsMht::AddCustomHeader>("AddCustomHeader"),
    // The URL or path of a style sheet of your own, which comes into the head of each page, behind its own.
    method<&ClsMht::AddExternalStyleSheet>("AddExternalStyleSheet"),
    // Also those that a browser sends and that are there at first: User-Agent, Accept-Language and so on.
    method<&ClsMht::ClearCustomHeaders>("ClearCustomHeaders"),
    // Images whose URL has this in it stay outside; "*" stands for any text.
    method<&ClsMht::ExcludeImagesMatching>("ExcludeImagesMatching"),
    // As GetEML, into a file, which is replaced.
    method<&ClsMht::GetAndSaveEML>("GetAndSaveEML", withAsync),
    // As GetMHT, into a file, which is replaced.
    method<&ClsMht::GetAndSaveMHT>("GetAndSaveMHT", withAsync),
    // As GetEML, into an entry of a zip file, which may have others.
    method<&ClsMht::GetAndZipEML>("GetAndZipEML", withAsync),
    // As GetMHT, into an entry of a zip file, which may have others.
    method<&ClsMht::GetAndZipMHT>("GetAndZipMHT", withAsync),
    // The first is 0.
    method<&ClsMht::GetCacheRoot>("GetCacheRoot"),
    // As GetMHT, but a mail: without scripts and frames, and marked as a draft, so that mail programs open it to be
    // sent on.
    method<&ClsMht::GetEML>("GetEML", withAsync),
    // A page with its images, styles and frames in one text. What could not be fetched stays outside, which is no
    // failure: LastErrorText tells. Pages from the web get no files of this machine. A text that begins with neither
    // "http:" nor "https:" is a path: look at what strangers send.
    method<&ClsMht::GetMHT>("GetMHT", withAsync),
    // As GetEML, of HTML that you have. See HtmlToMHT.
    method<&ClsMht::HtmlToEML>("HtmlToEML", withAsync),
    // As HtmlToEML, into a file.
    method<&ClsMht::HtmlToEMLFile>("HtmlToEMLFile", withAsync),
    // As GetMHT, of HTML that you have. Files that it names come into the document, whatever they are: give it no HTML
    // of strangers.
    method<&ClsMht::HtmlToMHT>("HtmlToMHT", withAsync),
    // As HtmlToMHT, into a file.
    method<&ClsMht::HtmlToMHTFile>("HtmlToMHTFile", withAsync),
    // One that AddCustomHeader has set, or one of a browser, as in "User-Agent".
    method<&ClsMht::RemoveCustomHeader>("RemoveCustomHeader"),
    // Sets EmbedImages, EmbedLocalOnly, NoScripts and PreferMHTScripts as they were at first, and forgets style sheets
    // and exclusions. Nothing else.
    method<&ClsMht::RestoreDefaults>("RestoreDefaults"),
    // Makes a folder of an archive: the page with this name, its images and styles in partsDir below it (empty:
    // "html_parts"). Files that are there are replaced. Takes the archive itself, too: for what strangers send take
    // UnpackMHTString, which reads no file.
    method<&ClsMht::UnpackMHT>("UnpackMHT"),
    // As UnpackMHT, of an archive in a string.
    method<&ClsMht::UnpackMHTString>("UnpackMHTString"),
};
static constexpr auto members = together(socksMembers, own);

extern constinit const ClassBinding mhtBinding = classBinding<ClsMht>("Mht", members, withEvents | withTaskCaller);

}  // namespace quarvel
