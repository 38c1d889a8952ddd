#include "../unit/ScriptedSftpServer.h"
#include "fuzz.h"

// Seed: printf '\x66\5\0\0\0\1h\x68\x1d\0\0\0\1\0\0\0\1a\0\0\0\4long\0\0\0\1\0\0\0\0\0\0\0\5'

// Each request gets the next answer of the input: its type, a byte with its length, and its fields.
void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    const SocketParams io;
    ScriptedSftpServer server("content");
    if (!server.session->initialize(6, io, log)) return;
    ByteReader script(input);
    server.answers = [&](const ScriptedSftpServer::Request& request) {
        uint8_t type = 0;
        ByteReader fields;
        if (!script.u8(type) || !script.prefixed8(fields)) return false;
        server.say(SftpMessage(type), request.id, DataBuffer(fields.rest()));
        return true;
    };

    const XString path("a");
    XString text;
    std::vector<SftpEntry> entries;
    switch (choice % 4) {
        case 0:
            if (server.session->openDir(path, text, io, log))
                std::ignore = server.session->readDir(text, {}, entries, io, log);
            break;
        case 1:
            std::ignore = server.session->fetchAttributes({path}, true, io, log);
            break;
        case 2:
            std::ignore = server.session->realPath(path, {}, text, io, log);
            break;
        default:
            std::ignore = server.session->readLink(path, text, io, log);
    }
}
