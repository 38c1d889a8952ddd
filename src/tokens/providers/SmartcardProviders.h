#pragma once

#include "core/PtrArray.h"

namespace quarvel {

// Which of the installed providers has the smart card: the one that the caller names, also by a part of its name; else
// one that is known to be for cards; else the system's own, installed or not. False where none can be listed.

bool chooseSmartcardLegacyCsp(const XString& preferred, XString& chosen, LogBase& log);
bool msCng_chooseSmartcardCsp(const XString& preferred, XString& chosen, LogBase& log);

// The choice among given names. Storage providers are known by other names than legacy ones.
XString chooseSmartcardProvider(const ExtPtrArraySb& installed, TextView preferred, bool amongLegacy, LogBase& log);

}  // namespace quarvel
