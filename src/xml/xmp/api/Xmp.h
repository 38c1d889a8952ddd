#pragma once

#include "api/StringArray.h"
#include "core/ClsBase.h"
#include "xml/xmp/XmpContainer.h"
#include "xml/xmp/XmpProperties.h"

namespace quarvel {

// XMP metadata of JPEG and TIFF images.
//
// The image's packets are documents; a save writes them as they are then. The members that take a document edit any
// that has the form of XMP: rdf:Description elements, one for each namespace, which hold properties. A property is
// called by its name with the prefix ("dc:title"), and is simple, an array, or a structure.
class ClsXmp final : public ClsBase {
public:
    size_t getHeapSize() const override { return m_container.getHeapSize(); }

    int get_NumEmbedded();
    bool get_StructInnerDescrip() const { return m_structInnerDescrip; }
    void put_StructInnerDescrip(bool inner) { m_structInnerDescrip = inner; }

    // The image
    bool LoadAppFile(const XString& path);
    bool LoadFromBuffer(const DataBuffer& image, const XString& fileType);
    bool SaveAppFile(const XString& path);
    bool SaveToBuffer(DataBuffer& out);

    // Its packets
    bool Append(ClsXml& xml);
    Ref<ClsXml> GetEmbedded(int index);
    Ref<ClsXml> NewXmp();
    bool RemoveAllEmbedded();
    bool RemoveEmbedded(int index);

    // Namespaces of prefixes that are not known anyway
    void AddNsMapping(const XString& prefix, const XString& uri);
    void RemoveNsMapping(const XString& prefix);

    // Properties in a document
    bool AddArray(ClsXml& xml, const XString& arrayType, const XString& name, ClsStringArray& values);
    bool AddSimpleInt(ClsXml& xml, const XString& name, int64_t value);
    bool AddSimpleStr(ClsXml& xml, const XString& name, const XString& value);
    bool AddStructProp(ClsXml& xml, const XString& structName, const XString& name, const XString& value);
    Ref<ClsStringArray> GetArray(ClsXml& xml, const XString& name);
    Ref<ClsXml> GetProperty(ClsXml& xml, const XString& name);
    int64_t GetSimpleInt(ClsXml& xml, const XString& name);
    bool GetSimpleStr(ClsXml& xml, const XString& name, XString& out);
    Ref<ClsStringArray> GetStructPropNames(ClsXml& xml, const XString& structName);
    bool GetStructValue(ClsXml& xml, const XString& structName, const XString& name, XString& out);
    bool RemoveArray(ClsXml& xml, const XString& name) { return remove("RemoveArray", xml, name); }
    bool RemoveSimple(ClsXml& xml, const XString& name) { return remove("RemoveSimple", xml, name); }
    bool RemoveStruct(ClsXml& xml, const XString& name) { return remove("RemoveStruct", xml, name); }
    bool RemoveStructProp(ClsXml& xml, const XString& structName, const XString& name);

private:
    template <class Work>
    static auto inDocument(ClsXml& xml, Work work);
    template <class Work>
    auto inProperties(ClsXml& xml, LogBase& log, Work work);
    static Ref<ClsXml> rootOf(ClsXml& xml);
    bool addSimple(ClsXml& xml, TextView name, TextView value, LogBase& log);
    bool getSimple(ClsXml& xml, TextView name, StringBuffer& out, LogBase& log);
    bool remove(TextView method, ClsXml& xml, TextView name);

    XmpContainer m_container;
    XmpNamespaces m_namespaces;
    std::atomic<bool> m_structInnerDescrip{true};
};

}  // namespace quarvel
