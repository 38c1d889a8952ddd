#pragma once

#include <string>
#include <utility>
#include <vector>

#include "core/TextView.h"

namespace quarvel {

class LogBase;
class StringBuffer;
class TreeNode;

// The namespace that each prefix stands for: those that everybody knows, and what the application adds. A prefix may
// come with "xmlns:" in front.
class XmpNamespaces {
public:
    std::string uriOf(TextView prefix) const;  // empty for an unknown one
    void add(TextView prefix, TextView uri);
    int remove(TextView prefix);  // gives where it stood, or -1

private:
    std::vector<std::pair<std::string, std::string>> m_added;  // prefix and URI
};

// The properties in an XMP document: rdf:Description elements, one for each namespace, hold them. A property is called
// by its name with the prefix ("dc:title"), and is simple, an array, or a structure. What is not there is told in the
// log.
class XmpProperties {
public:
    XmpProperties(TreeNode& root, const XmpNamespaces& namespaces, LogBase& log)
        : m_root(root), m_namespaces(namespaces), m_log(log) {}

    bool addSimple(TextView name, TextView value);
    bool getSimple(TextView name, StringBuffer& out);  // appends
    bool remove(TextView name);
    TreeNode* find(TextView name);

    bool addArray(TextView arrayType, TextView name, const std::vector<std::string>& values);
    bool getArray(TextView name, std::vector<std::string>& values);

    // A new structure has its fields in a description of its own, or in itself.
    bool addField(TextView structName, TextView name, TextView value, bool innerDescription);
    bool getFieldNames(TextView structName, std::vector<std::string>& names);
    bool getField(TextView structName, TextView name, StringBuffer& out);  // appends
    bool removeField(TextView structName, TextView name);

private:
    TreeNode* none(TextView message);
    TreeNode* findDescrip(TextView name, LogBase& log);
    TreeNode* findOrAddDescrip(TextView name);
    TreeNode* findStruct(TextView structName, TextView missing);
    void declarePrefix(TreeNode& element, TextView name);

    TreeNode& m_root;
    const XmpNamespaces& m_namespaces;
    LogBase& m_log;
};

}  // namespace quarvel
