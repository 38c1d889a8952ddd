#include "fuzz.h"
#include "xml/TreeNode.h"

// Seed: printf '<?xml version="1.0"?><!DOCTYPE a><a x="1">b<c y="&lt;"/>&amp;<![CDATA[<d>]]><!-- e --></a>'

void quarvel::fuzz(Bytes input, unsigned choice, LogBase&) {
    const TreeNode::ParseOptions options{
        .trimContent = bool(choice & 1), .uniqueAttrNames = bool(choice & 2), .lowercaseAttrNames = bool(choice & 4)};
    const auto document = TreeNode::parseXml(textOf(input), options);
    if (!document) return;
    StringBuffer written;
    document->root().ensureVersion();
    document->root().emitXml(choice & 8, written);
    require(TreeNode::parseXml(written, options) != nullptr, "What was written can be read.");
}
