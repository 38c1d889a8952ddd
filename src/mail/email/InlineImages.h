#pragma once

namespace quarvel {

class Email2;
class LogBase;

// Images that the HTML text of a mail holds in itself ("data:" URLs) become related items, which is how mail programs
// expect them. The first one that cannot be read ends it; those before it have moved then.
bool moveInlineImages(Email2& mail, int& numMoved, LogBase& log);

}  // namespace quarvel
