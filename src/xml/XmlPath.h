#pragma once

#include "core/LogBase.h"

namespace quarvel {

class TreeNode;

// The path language by which elements are found from another one. Steps are separated by "|":
//
//     name          the first child of that tag; "*:name" finds it with or without any prefix
//     name[2]       the third child of that tag; [i], [j] and [k] take the number from the Xml object
//     name[*]       where children may be made: the first of that tag
//     [2] or 2      the third child, whatever its tag
//     {text}        the first child with that content
//     ..  ++  --    the parent, the next and the previous sibling
//     /T/name       the nearest element of that tag in here, this one included, level by level
//     /C/name,text  the same with content that matches: "*" in it stands for any text
//     /A/name,attribute,value   the same with an attribute whose value matches
//
// A path that may make children adds those that name, name[2] and name[*] don't find.

struct XmlPathIndexes {
    int i = 0;
    int j = 0;
    int k = 0;
};

class XmlPath {
public:
    XmlPath(const XmlPathIndexes& indexes, LogBase& log) : m_indexes(indexes), m_log(log) {}

    // The element that a path leads to, or null. What went wrong is in the log when it is verbose.
    TreeNode* find(TreeNode& from, TextView path) { return walk(from, path, false, nullptr); }
    TreeNode* findOrMake(TreeNode& from, TextView path) { return walk(from, path, true, nullptr); }
    // Leaves the last step, which is given back, to the caller.
    TreeNode* findBeforeLast(TreeNode& from, TextView path, StringBuffer& lastStep) {
        return walk(from, path, false, &lastStep);
    }

private:
    TreeNode* walk(TreeNode& from, std::string_view path, bool make, StringBuffer* lastStep);
    TreeNode* take(TreeNode& from, std::string_view step, bool make);
    TreeNode* takeIndexed(TreeNode& from, std::string_view step, bool make);
    TreeNode* takeNumber(TreeNode& from, std::string_view tag, int index, bool make);
    TreeNode* takeContent(TreeNode& from, std::string_view step);
    TreeNode* searchContent(TreeNode& from, std::string_view tagAndPattern);
    TreeNode* searchAttribute(TreeNode& from, std::string_view step);
    TreeNode* foundOr(TreeNode* node, TextView message);
    void logData(TextView tag, TextView value);

    const XmlPathIndexes& m_indexes;
    LogBase& m_log;
    StringBuffer m_content;  // of the last step that named one; a content step without its "}" means it again
};

}  // namespace quarvel
