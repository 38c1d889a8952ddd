/*
 * Turns the number of an SSH message into a name for logs by a search through a fixed table, and
 * falls back on the number itself.
 */
#include "ssh/transport/SshMessages.h"

#include "core/StringBuffer.h"

namespace quarvel {

void sshMessageName(uint32_t type, StringBuffer& out) {
    // Numbers that several exchanges share have one entry, as the type alone does not tell which
    // exchange is under way.
    static constexpr std::pair<uint8_t, const char*> names[] = {
        {1, "DISCONNECT"},
        {2, "IGNORE"},
        {3, "UNIMPLEMENTED"},
        {4, "DEBUG"},
        {5, "SERVICE_REQUEST"},
        {6, "SERVICE_ACCEPT"},
        {20, "KEXINIT"},
        {21, "NEWKEYS"},
        {30, "KEXDH_INIT"},
        {31, "KEX_DH_GEX_GROUP/KEXDH_REPLY"},
        {32, "KEX_DH_GEX_INIT"},
        {33, "KEX_DH_GEX_REPLY"},
        {50, "USERAUTH_REQUEST"},
        {51, "USERAUTH_FAILURE"},
        {52, "USERAUTH_SUCCESS"},
        {53, "USERAUTH_BANNER"},
        {60, "USERAUTH_PK_OK"},
        {61, "USERAUTH_INFO_RESPONSE"},
        {80, "GLOBAL_REQUEST"},
        {81, "REQUEST_SUCCESS"},
        {82, "REQUEST_FAILURE"},
        {90, "CHANNEL_OPEN"},
        {91, "CHANNEL_OPEN_CONFIRMATION"},
        {92, "CHANNEL_OPEN_FAILURE"},
        {93, "CHANNEL_WINDOW_ADJUST"},
        {94, "CHANNEL_DATA"},
        {95, "CHANNEL_EXTENDED_DATA"},
        {96, "CHANNEL_EOF"},
        {97, "CHANNEL_CLOSE"},
        {98, "CHANNEL_REQUEST"},
        {99, "CHANNEL_SUCCESS"},
        {100, "CHANNEL_FAILURE"},
    };
    out.clear();
    // The comparison is made in 32 bits, so 306 is not taken for 50.
    for (auto& [number, name] : names)
        if (number == type) return void(out.append(name));
    // A type without an entry is written in digits: 7 gives "7", and noSshMessage gives "999999".
    out.appendUInt32(type);
}

}  // namespace quarvel
