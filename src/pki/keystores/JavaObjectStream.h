#pragma once

#include "core/ByteReader.h"
#include "core/ByteWriter.h"
#include "core/StringBuffer.h"

namespace quarvel {

// Java's texts, with 16 bits for their length: UTF-8, but that a character beyond 16 bits is written as its two halves.
bool readJavaText(ByteReader& in, StringBuffer& out);
void writeJavaText(TextView text, ByteWriter& out);

// The parts of Java's object serialization that key stores use. Classes are described in the stream, and named by
// number when they come again.
struct JavaObjectStream {
    enum Mark : uint8_t {
        null = 0x70,
        reference = 0x71,
        classDescription = 0x72,
        object = 0x73,
        string = 0x74,
        array = 0x75,
        endBlock = 0x78
    };
    static constexpr uint16_t magic = 0xACED, version = 5;

    // The beginning of a stream with one object, up to its class. False for anything else.
    static bool readHeader(ByteReader& in, LogBase& log);
    // A class: its name, its number, and how many fields it tells of.
    static bool readClass(ByteReader& in, uint16_t& numFields);
    static bool readField(ByteReader& in, uint8_t& type);  // with the field's name, but not its type's
    static bool readString(ByteReader& in, StringBuffer& out);
    static bool readBytes(ByteReader& in, ByteReader::Bytes& out);  // a byte[], whose class is new or named by number
};

}  // namespace quarvel
