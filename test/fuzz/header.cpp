#include "fuzz.h"
#include "header/EmailAddress.h"
#include "header/MimeHeader.h"
#include "text/CharsetNames.h"

// Seeds: test/data/mail/*.eml

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    MimeHeader header;
    header.m_control.m_emailMode = choice & 1;
    header.loadMimeHeaderText(textOf(input), nullptr, choice & 2 ? codepage::shiftJis : 0, "", log);
    StringBuffer out, value;
    header.getMimeHeader(out, nullptr, 0, false, log);
    header.getSubFieldUtf8("Content-Type", "charset", value);
    header.getMimeFieldUtf8("To", value);

    _qvEmailAddress::List addresses;
    _qvEmailAddress::parseEmailAddressList(value, addresses, 0, log);
    for (size_t end = 0; (end = out.view().find('\n', end)) != std::string_view::npos; ++end)
        require(end > 0 && out.view()[end - 1] == '\r', "Each line of a header ends in CR LF.");
}
