#pragma once

#include <span>

#include "core/TextView.h"

namespace quarvel {

class StringBuffer;

// Which content type a file's name stands for. Two tables answer, which differ in some types.
struct FileType {
    const char* extension;
    const char* contentType;
};
std::span<const FileType> contentTypeTable();
std::span<const FileType> extensionTable();

// Replaces the output; an unknown extension leaves it empty.
void contentTypeForExtension(TextView extension, StringBuffer& out);
void contentTypeForFilename(TextView filename, StringBuffer& out);
// From the second table alone; "application/octet-stream" for an unknown extension.
const char* lookupContentTypeByExt(TextView extension);
// Text, XML, JSON or JavaScript, whatever parameters follow the type.
bool isTextContentType(TextView contentType);

}  // namespace quarvel
