#pragma once

#include "core/TextView.h"

namespace quarvel {

class ClsXml;
class LogBase;
class QuarvelSysTime;
class StringBuffer;
template <class T>
class Ref;

// What the classes of feeds have in common.

// None for text without an element, of which the parser would make an element of its own.
Ref<ClsXml> parseFeedXml(TextView text, LogBase& log);
// Makes a handle stand on a new document.
bool loadFeedXml(ClsXml& document, TextView text, LogBase& log);
bool loadFeedXmlFile(ClsXml& document, TextView path, LogBase& log);
// The decoded content of an element below another one, which must be there.
bool getFeedText(ClsXml& parent, TextView tagPath, int index, StringBuffer& out);
// A date in any form that feeds have; false for text that is none.
bool readFeedDate(TextView text, QuarvelSysTime& out);

}  // namespace quarvel
