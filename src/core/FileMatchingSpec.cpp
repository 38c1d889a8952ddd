#include "core/FileMatchingSpec.h"

#include "core/Wildcard.h"

namespace quarvel {

void FileMatchingSpec::parsePatterns() {
    auto parse = [](const XString& patterns, ExtPtrArraySb& list) {
        list.removeAllObjects();
        patterns.getUtf8Sb().splitAndTrim(list, ';', true, true);
    };
    parse(mustMatch, m_files);
    parse(mustNotMatch, m_notFiles);
    parse(mustMatchDir, m_directories);
    parse(mustNotMatchDir, m_notDirectories);
}

void FileMatchingSpec::copyPatternsFrom(const FileMatchingSpec& other) {
    mustMatch = other.mustMatch;
    mustNotMatch = other.mustNotMatch;
    mustMatchDir = other.mustMatchDir;
    mustNotMatchDir = other.mustNotMatchDir;
}

bool FileMatchingSpec::skip(TextView name, const ExtPtrArraySb& wanted, const ExtPtrArraySb& unwanted) {
    return (wanted.getSize() && !matchesAnyWildcard(name, wanted, false)) || matchesAnyWildcard(name, unwanted, false);
}

}  // namespace quarvel
