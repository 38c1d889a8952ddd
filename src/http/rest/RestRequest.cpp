/*
 * Measures bodies that parts hold in memory, and follows a dotted place down the tree of parts,
 * making what is missing on the way.
 */
#include "http/rest/RestRequest.h"

#include <cstdlib>

namespace quarvel {

size_t RestPart::bodySize() const {
    if (auto* bytes = std::get_if<std::shared_ptr<const DataBuffer>>(&body)) return *bytes ? (*bytes)->getSize() : 0;
    if (auto* text = std::get_if<std::shared_ptr<const XString>>(&body)) return *text ? (*text)->getSizeUtf8() : 0;
    return 0;
}

RestPart* RestRequest::selectPart(TextView place) {
    constexpr long lastPosition = 1001;
    std::vector<RestPart>* list = &parts;
    std::string rest(place.view());
    if (rest.empty()) return nullptr;
    for (;;) {
        const size_t dot = rest.find('.');
        // Text without a leading number gives 0 and is refused below.
        const long position = std::strtol(rest.substr(0, dot).c_str(), nullptr, 10);
        if (position < 1 || position > lastPosition) return nullptr;
        // Place 3 in an empty list leaves 1 and 2 as gaps. Growing may move the parts, so pointers
        // returned earlier may no longer hold.
        if (list->size() < size_t(position)) list->resize(size_t(position));
        RestPart& part = (*list)[size_t(position) - 1];
        part.exists = true;
        if (dot == rest.npos) return &part;
        list = &part.parts;
        rest.erase(0, dot + 1);
    }
}

}  // namespace quarvel
