#pragma once

#include <span>

#include "core/XString.h"

namespace quarvel {

// A file that gets a copy of all that a connection sends and receives, with a line at each change of direction. Without
// a path there is none.
class TrafficFile {
public:
    enum class Direction { none, sending, receiving, notConnected };

    void setPath(const XString& path) { m_path.copyFromX(path); }
    void turnTo(Direction direction);
    void write(std::span<const uint8_t> bytes);
    void write(Direction direction, TextView text) {
        turnTo(direction);
        write({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
    }

private:
    XString m_path;
    Direction m_last = Direction::none;  // outlives the connection, as the file does
};

}  // namespace quarvel
