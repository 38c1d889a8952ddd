#pragma once

#include "json/JsonHandle.h"

namespace quarvel {

// What JsonObject and JsonArray do alike with their members or elements, which are numbered from 0. Texts of what is
// not there are empty, numbers 0.
class ClsJsonItems : public ClsBase, public _clsJsonMixin {
public:
    size_t getHeapSize() const override { return documentSize(); }
    // Appends a string decoded, any other value as JSON.
    bool textAt(int index, StringBuffer& out) const;

    int get_Size() const;
    bool BoolAt(int index);
    bool DeleteAt(int index);
    int64_t IntAt(int index);
    bool IsNullAt(int index);
    bool SetBoolAt(int index, bool value);
    bool SetIntAt(int index, int64_t value);
    bool SetNullAt(int index);
    bool SetStringAt(int index, const XString& value);
    bool StringAt(int index, XString& out);
    bool Swap(int index1, int index2);

protected:
    // A file may be in UTF-16, with its mark in front, as some programs of Windows write it.
    static bool readFile(const XString& path, DataBuffer& out, LogBase& log);
    virtual bool set(int index, JsonNode value) = 0;
};

}  // namespace quarvel
