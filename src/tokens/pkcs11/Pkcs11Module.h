#pragma once

#include <p11-kit/pkcs11.h>

#include <mutex>

#include "core/Ref.h"
#include "core/XString.h"
#include "platform/SharedLibrary.h"

namespace quarvel {

class LogBase;

// The library by which the maker of a token gives access to it. Its functions are called through call(); all that we
// call are there. It stays loaded until the program ends.
//
// One thread at a time is in a library, however many objects use it, and it's told so: some wait for ever for locks of
// their own, as when a card is pulled out while it's asked.
class Pkcs11Module final : public RefCountedObject {
public:
    // A file that is not there is looked for by its bare name, where the system keeps its libraries.
    static Ref<Pkcs11Module> load(const XString& path, LogBase& log);

    // Once for a process is enough; again does no harm.
    bool initialize(LogBase& log);
    bool getInfo(CK_INFO& out, LogBase& log) const;
    // The slots, at most so many; those without a token may be left out.
    bool getSlots(bool onlyWithTokens, size_t max, std::vector<CK_SLOT_ID>& out, LogBase& log) const;

    // call(&CK_FUNCTION_LIST::C_Logout, session). A library that nobody has initialized is initialized first.
    template <class... Parameters, class... Arguments>
    CK_RV call(CK_RV (*CK_FUNCTION_LIST::*function)(Parameters...), Arguments... arguments) const {
        std::lock_guard lock(*m_inUse);
        const CK_RV result = (m_functions->*function)(arguments...);
        if (result != CKR_CRYPTOKI_NOT_INITIALIZED || start() != CKR_OK) return result;
        return (m_functions->*function)(arguments...);
    }
    const XString& loadedPath() const { return m_path; }
    XString description() const;

private:
    bool loadFile(const XString& path, LogBase& log);
    bool findFunctions(LogBase& log);
    CK_RV start() const;

    platform::SharedLibrary m_library;
    const CK_FUNCTION_LIST* m_functions = nullptr;
    std::mutex* m_inUse = nullptr;
    XString m_path;
};

// Names a return value in the log, as "pkcs11_error_code".
void logPkcs11Error(CK_RV result, LogBase& log);
// The same, behind a line that says what failed; false.
bool failPkcs11(LogBase& log, TextView reason, CK_RV result);
// Vendors' own mechanisms are written as eight hexadecimal digits where they are not known.
void appendMechanismName(CK_MECHANISM_TYPE mechanism, StringBuffer& out);

// A field of fixed length, padded with blanks.
template <size_t size>
XString pkcs11Text(const unsigned char (&field)[size]) {
    size_t length = 0;
    while (length < size && field[length]) ++length;
    XString text;
    text.setFromAnsi({reinterpret_cast<const char*>(field), length});
    text.trim2();
    return text;
}

}  // namespace quarvel
