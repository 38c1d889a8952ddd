#pragma once

#include <p11-kit/pkcs11.h>

#include "core/Ref.h"
#include "core/XString.h"
#include "platform/SharedLibrary.h"

namespace quarvel {

class LogBase;

// The library by which the maker of a token gives access to it. Its functions are called through functions(); all that
// we call are there. It stays loaded until the program ends.
class Pkcs11Module final : public RefCountedObject {
public:
    // A file that is not there is looked for by its bare name, where the system keeps its libraries.
    static Ref<Pkcs11Module> load(const XString& path, LogBase& log);

    // Once for a process is enough; again does no harm.
    bool initialize(LogBase& log);
    bool getInfo(CK_INFO& out, LogBase& log) const;
    // The slots, at most so many; those without a token may be left out.
    bool getSlots(bool onlyWithTokens, size_t max, std::vector<CK_SLOT_ID>& out, LogBase& log) const;

    const CK_FUNCTION_LIST& functions() const { return *m_functions; }
    const XString& loadedPath() const { return m_path; }
    const XString& description() const { return m_description; }  // once it is initialized

private:
    bool loadFile(const XString& path, LogBase& log);
    bool findFunctions(LogBase& log);

    platform::SharedLibrary m_library;
    const CK_FUNCTION_LIST* m_functions = nullptr;
    XString m_path, m_description;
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
