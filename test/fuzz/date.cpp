#include "fuzz.h"
#include "io/DateParser.h"

// Seed: printf 'Thu, 24 Dec 2026 04:11:29 +0100 (CET)'
// Seed: printf '2026-12-24T04:11:29.123+01:00'

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    const TextView text = textOf(input);
    QuarvelSysTime time;
    switch (choice % 5) {
        case 0:
            _qvDateParser::parseRfc822Date(text, time, log);
            break;
        case 1:
            _qvDateParser::parseIso8601(text, time);
            break;
        case 2:
            time.setFromAsn1Time(text, true);
            break;
        case 3:
            time.setFromDateText(text);
            break;
        default:
            time.getCurrentGmt();
    }
    StringBuffer out;
    _qvDateParser::sysTimeToRfc822(time, out);
    _qvDateParser::toIso8601(time, false, true, out);
    _qvDateParser::formatDateTime(text, time, out);
}
