/*
 * Moves images that are embedded in the HTML body as data URLs into related parts of the mail, and
 * puts cid: references in their places. The body is first searched for all such places; then each
 * distinct image is decoded and added once, and finally the HTML is put together again from the
 * pieces between the places. Places and map keys are views into one local copy of the HTML, which
 * must stay unchanged until the new body is complete. A failure stops the search for further
 * images, but those already moved are still written into the body.
 */
#include "mail/email/InlineImages.h"

#include <algorithm>
#include <string>
#include <unordered_map>
#include <vector>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "core/TextHash.h"
#include "crypto/random/Random.h"
#include "mail/email/Email2.h"
#include "text/ContentCoding.h"
#include "text/Encode.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;

// Where a text has an embedded image. Only those of <img src="…"> move; where the same one stands in another place,
// that refers to it then.
struct Place {
    size_t start, size;
    bool isSource, isClosed;
    const std::string* reference = nullptr;  // that takes its place
};

std::vector<Place> findPlaces(std::string_view html) {
    constexpr std::string_view source = "src=", begin = "data:image";
    std::vector<Place> places;
    for (size_t at = 0; (at = findIgnoringCase(html, begin, at)) != npos;) {
        // The comparison makes sure that there is room for src= and a quote before the URL, so
        // that the substr below cannot start before the text.
        const char quote = at > source.size() ? html[at - 1] : 0;
        const bool isSource = (quote == '"' || quote == '\'') &&
                              equalIgnoringCase(html.substr(at - 1 - source.size(), source.size()), source);
        // A source ends at the quote that opened it; elsewhere the first character that cannot
        // belong to the URL ends it. If neither comes, the place reaches to the end of the text
        // and isClosed is false.
        const size_t end = isSource ? html.find(quote, at) : html.find_first_of("\"'()<>&", at);
        const size_t size = std::min(end, html.size()) - at;
        places.push_back({at, size, isSource, end != npos});
        // The size is at least that of "data:image", which contains none of the ending characters,
        // so the search always moves on.
        at += size;
    }
    return places;
}

struct Image {
    StringBuffer type, name;
    DataBuffer bytes;
};

bool readImage(std::string_view url, Image& image, LogBase& log) {
    constexpr size_t longestName = 50;
    // In data:image/png;base64,AAAA the type starts at 5 and the semicolon stands at 14, which
    // gives image/png. Semicolons behind the comma belong to the data and are kept out by head.
    const size_t comma = url.find(','), typeStart = url.find(':') + 1;
    const std::string_view head = url.substr(0, comma);
    const size_t semicolon = head.find(';');
    if (semicolon == npos) return fail(log, "Did not find semicolon terminating the image content-type");
    if (semicolon - typeStart > longestName) return fail(log, "Invalid image content-type (too large)");
    if (comma == npos) return fail(log, "Did not find comma terminating the image encoding name");
    // The last semicolon counts, as parameters may stand before it:
    // image/svg+xml;charset=utf-8;base64 gives base64.
    const std::string_view encoding = head.substr(head.rfind(';') + 1);
    if (encoding.size() > longestName) return fail(log, "Invalid image encoding name (too large)");

    image.type.setString(head.substr(typeStart, semicolon - typeStart));
    image.type.replaceFirstOccurrence("jpg", "jpeg", false);
    image.type.toLowerCase();
    const std::string_view type = image.type.view();
    // The type comes from the mail and goes into a header and a file name, so only these
    // characters pass. NUL is tested apart, because strchr would find the end of its own string.
    const bool isName =
        std::all_of(type.begin(), type.end(), [](char c) { return isAlnum(uint8_t(c)) || (c && strchr("/+-._", c)); });
    // For image/png this gives "png". Without a slash, min() picks the last character and the
    // extension is empty, so that "jpeg" takes its place.
    std::string extension(type.substr(std::min(type.find('/'), type.size() - 1) + 1));
    if (!isName || extension.empty() || extension.find('/') != npos) extension = "jpeg";
    if (!isName) image.type.clear();
    uint8_t random[6];
    if (!fillRandomBytes(sizeof random, random)) return fail(log, "Failed to generate random bytes.");
    image.name.setString("image_");
    image.name.appendHexBytes(random, sizeof random, false);
    image.name.append2(".", extension);

    StringBuffer data(url.substr(comma + 1));
    // An id of 0 means that the word before the comma names no known encoding, and the data is
    // then read as URL-encoded.
    if (const int id = _clsEncode::encodingIdFromName(encoding))
        return _clsEncode::decodeById(id, data, image.bytes, false, log);
    ContentCoding::urlDecodeToDb(data, image.bytes);  // only a parameter of the type stands there
    return true;
}

}  // namespace

bool moveInlineImages(Email2& mail, int& numMoved, LogBase& log) {
    numMoved = 0;
    StringBuffer html;
    if (!getHtmlBody(mail.root(), html, log)) return fail(log, "No HTML body found.");
    std::vector<Place> places = findPlaces(html.view());
    auto urlAt = [&](const Place& place) { return html.view().substr(place.start, place.size); };

    std::unordered_map<std::string_view, std::string, TextHash> references;
    bool success = true;
    for (Place& place : places) {
        if (!place.isSource) continue;
        // The same URL shares one entry, so an image used twice is attached once. An empty string
        // means that no part was made for it yet, and it stays so after a failure.
        std::string& reference = references[urlAt(place)];
        if (reference.empty()) {
            Image image;
            success = readImage(urlAt(place), image, log) &&
                      (place.isClosed || fail(log, "Did not find end quote terminating the image data"));
            if (!success) break;
            auto part = createRelatedFromData(image.name, image.type, image.bytes.bytes(), log);
            success = !part->getContentId().isEmpty();
            if (!success) break;
            reference = "cid:" + std::string(part->getBareContentId());
            mail.addRelatedItem(std::move(part), log);
            ++numMoved;
        }
        // The pointer stays good while the map grows, since an unordered_map does not move its
        // elements.
        place.reference = &reference;
    }
    // Without a moved image the body is not touched. The result is true if there was nothing to
    // move and false if the first image failed.
    if (numMoved == 0) return success;

    DataBuffer rewritten;
    size_t copied = 0;
    for (const Place& place : places) {
        const std::string* reference = place.reference;
        if (!reference) {
            // Reached for places outside an img source and for those behind a failure. They change
            // only if the same URL has been moved; the others stay in the text as they are.
            auto found = references.find(urlAt(place));
            if (found == references.end() || found->second.empty()) continue;
            reference = &found->second;
        }
        // The places are in rising order and do not overlap, so the text between two of them can
        // be copied as it is.
        rewritten.appendStr(html.view().substr(copied, place.start - copied));
        rewritten.appendStr(*reference);
        copied = place.start + place.size;
    }
    rewritten.appendStr(html.view().substr(copied));
    // The body is set even after a failure, because the moved images are parts by now and need
    // their references. The result is still false then.
    return mail.setBody(rewritten, true, "text/html", log) && success;
}

}  // namespace quarvel
