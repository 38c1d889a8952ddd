/*
 * Joins two URI references as plain text, without looking anything up. joinUriReferences cuts both
 * into parts, takes each part from the one or the other, cleans the path of dot segments and puts
 * the parts together again. The parts are views of the caller's texts; just the joined path is
 * built anew.
 */
#include "xml/BaseUri.h"

#include <optional>
#include <vector>

namespace quarvel {
namespace {

struct Uri {
    std::optional<std::string_view> scheme, authority, query, fragment;
    std::string_view path;

    // The order of the cuts matters: a "?" after "#" belongs to the fragment, and a ":" after the
    // first "/" to the path. "a/b:c" thus has no scheme.
    explicit Uri(std::string_view text) {
        cut(text, '#', fragment);
        cut(text, '?', query);
        size_t colon = text.find_first_of(":/");
        if (colon != text.npos && colon > 0 && text[colon] == ':') {
            scheme = text.substr(0, colon);
            text.remove_prefix(colon + 1);
        }
        if (text.starts_with("//")) {
            size_t end = std::min(text.find('/', 2), text.size());
            authority = text.substr(2, end - 2);
            text.remove_prefix(end);
        }
        path = text;
    }

private:
    // A mark with nothing behind it gives an empty part, not none, so "a?" keeps its "?" when
    // joined.
    static void cut(std::string_view& text, char mark, std::optional<std::string_view>& rest) {
        size_t at = text.find(mark);
        if (at == text.npos) return;
        rest = text.substr(at + 1);
        text = text.substr(0, at);
    }
};

// Steps up that lead out of a relative path stay.
std::string withoutDotSegments(std::string_view path) {
    bool absolute = path.starts_with('/');
    std::vector<std::string_view> kept;
    // Whether the last segment read stands for a folder, so that "a/b/.." becomes "a/" and not
    // "a".
    bool folder = false;
    for (size_t at = 0; at < path.size();) {
        size_t end = std::min(path.find('/', at), path.size());
        std::string_view segment = path.substr(at, end - at);
        at = end + 1;
        folder = end < path.size() || segment == "." || segment == "..";
        if (segment.empty() || segment == ".") continue;
        if (segment != "..")
            kept.push_back(segment);
        else if (!kept.empty() && kept.back() != "..")
            kept.pop_back();
        else if (!absolute)
            kept.push_back(segment);
    }
    std::string out = absolute ? "/" : "";
    for (size_t i = 0; i < kept.size(); ++i) {
        out += kept[i];
        if (i + 1 < kept.size() || folder) out += '/';
    }
    return out;
}

}  // namespace

std::string joinUriReferences(std::string_view baseText, std::string_view referenceText) {
    Uri base(baseText), reference(referenceText);
    std::string path;
    bool ownPath = true;
    if (reference.scheme || reference.authority || reference.path.starts_with('/'))
        path = withoutDotSegments(reference.path);
    else if (reference.path.empty()) {
        path = withoutDotSegments(base.path);
        // Without a path of its own the reference also takes the base's query, unless it has one:
        // "a?x" and "#f" give "a?x#f".
        ownPath = false;
    } else if (base.authority && base.path.empty())
        path = withoutDotSegments("/" + std::string(reference.path));
    else
        path = withoutDotSegments(std::string(base.path.substr(0, base.path.rfind('/') + 1)) +
                                  std::string(reference.path));

    // An authority goes with its scheme: a reference with a scheme takes none from the base, so
    // "x:y" stays "x:y".
    auto scheme = reference.scheme ? reference.scheme : base.scheme;
    auto authority = reference.scheme || reference.authority ? reference.authority : base.authority;
    auto query = ownPath || reference.query ? reference.query : base.query;
    std::string out;
    if (scheme) (out += *scheme) += ':';
    if (authority) (out += "//") += *authority;
    out += path;
    if (query) (out += '?') += *query;
    if (reference.fragment) (out += '#') += *reference.fragment;
    return out;
}

}  // namespace quarvel
