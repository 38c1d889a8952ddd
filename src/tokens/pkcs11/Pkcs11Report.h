#pragma once

#include "tokens/pkcs11/Pkcs11Module.h"

namespace quarvel {

class ClsJsonObject;

// What Pkcs11.Discover tells.

// A module, its slots, the tokens in them and what these can do. On failure the document has what was found before.
bool reportModule(const Pkcs11Module& module, bool onlyWithTokens, ClsJsonObject& json, LogBase& log);

// The usable modules of this machine: those that are registered for p11-kit, and well-known ones.
void reportInstalledModules(ClsJsonObject& json, LogBase& log);

}  // namespace quarvel
