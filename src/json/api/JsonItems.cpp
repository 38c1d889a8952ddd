#include "json/api/JsonItems.h"

namespace quarvel {

int ClsJsonItems::get_Size() const {
    CritSecExitor lock(*this);
    Access items(*this);
    return items ? items->size() : 0;
}

bool ClsJsonItems::textAt(int index, StringBuffer& out) const {
    CritSecExitor lock(*this);
    Access items(*this);
    JsonNode* item = items ? items->childAt(index) : nullptr;
    return item && item->appendText(out);
}

bool ClsJsonItems::BoolAt(int index) {
    MethodFrame frame(*this, "BoolAt", MethodFrame::brief);
    StringBuffer text;
    return textAt(index, text) && text.equalsNoCase("true");
}

bool ClsJsonItems::DeleteAt(int index) {
    MethodFrame frame(*this, "DeleteAt", MethodFrame::brief);
    Access items(*this);
    return items && items->removeAt(index);
}

int64_t ClsJsonItems::IntAt(int index) {
    MethodFrame frame(*this, "IntAt", MethodFrame::brief);
    StringBuffer text;
    return textAt(index, text) ? text.int64Value() : 0;
}

bool ClsJsonItems::IsNullAt(int index) {
    MethodFrame frame(*this, "IsNullAt", MethodFrame::brief);
    StringBuffer text;
    return textAt(index, text) && text.equalsNoCase("null");
}

bool ClsJsonItems::SetBoolAt(int index, bool value) {
    MethodFrame frame(*this, "SetBoolAt", MethodFrame::brief);
    return set(index, jsonBool(value));
}

bool ClsJsonItems::SetIntAt(int index, int64_t value) {
    MethodFrame frame(*this, "SetIntAt", MethodFrame::brief);
    return set(index, jsonWord(std::to_string(value)));
}

bool ClsJsonItems::SetNullAt(int index) {
    MethodFrame frame(*this, "SetNullAt", MethodFrame::brief);
    return set(index, jsonWord("null"));
}

bool ClsJsonItems::SetStringAt(int index, const XString& value) {
    MethodFrame frame(*this, "SetStringAt", MethodFrame::brief);
    return set(index, jsonString(value));
}

bool ClsJsonItems::StringAt(int index, XString& out) {
    MethodFrame frame(*this, "StringAt", MethodFrame::brief);
    StringBuffer text;
    return textAt(index, text) && out.takeUtf8Sb(text);
}

bool ClsJsonItems::Swap(int index1, int index2) {
    MethodFrame frame(*this, "Swap", MethodFrame::brief);
    Access items(*this);
    if (!items || !items->childAt(index1) || !items->childAt(index2)) return false;
    items->forgetNames();
    std::swap(*items->childAt(index1), *items->childAt(index2));
    return true;
}

bool ClsJsonItems::readFile(const XString& path, DataBuffer& out, LogBase& log) {
    StringBuffer text;
    if (!text.loadFromFile(path, &log)) return false;
    out.takeSb(text);
    return true;
}

}  // namespace quarvel
