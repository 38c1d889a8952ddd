#include <gtest/gtest.h>

#include <sstream>

#include "core/Logger.h"
#include "ftp/DownloadSize.h"
#include "ftp/OneTimePassword.h"
#include "ftp/OutputPipeCrlf.h"
#include "ftp/listing/ListingFormats.h"

using namespace quarvel;

namespace {

// The 20th of June 2024, 12:34:56
QuarvelSysTime someDay() {
    QuarvelSysTime time;
    time.year = 2024, time.month = 6, time.day = 20, time.hour = 12, time.minute = 34, time.second = 56;
    time.m_bLocal = true;
    return time;
}

struct Parsed {
    FtpListing listing;
    std::string log;
};

Parsed parse(std::string text, const char* command = "LIST", const char* filter = "*", bool onlyMatching = false) {
    std::vector<std::string_view> lines;
    size_t start = 0;
    for (size_t end; (end = text.find('\n', start)) != std::string::npos; start = end + 1)
        lines.push_back(std::string_view(text).substr(start, end - start));
    lines.push_back(std::string_view(text).substr(start));
    Parsed parsed;
    _qvLogger log;
    const QuarvelSysTime now = someDay();
    const ListingReader in{lines, now, parsed.listing, filter, onlyMatching};
    if (*command == 'M')
        parseMlsdEntries(in, log);
    else if (*command == 'N')
        parseNlstEntries(in, log);
    else
        parseDirListing(in, false, log);
    StringBuffer logged;
    log.LastErrorText(logged);
    parsed.log = logged.getString();
    return parsed;
}

// "d name size owner group permissions 2024-03-05 14:29:00"; f is a file, l a link, ? may be either.
std::string describe(const Parsed& parsed, bool inUtc = false) {
    std::ostringstream out;
    for (const qvFileInfo& each : parsed.listing.entries()) {
        QuarvelSysTime t;
        each.lastModified.toSystemTime(t);
        if (!inUtc) t.toLocalTime();
        char time[40];
        std::snprintf(time, sizeof time, "%04d-%02d-%02d %02d:%02d:%02d", t.year, t.month, t.day, t.hour, t.minute,
                      t.second);
        out << (each.isDirectory ? 'd' : each.isSymbolicLink ? 'l' : each.isRegularFile ? 'f' : '?');
        for (const StringBuffer* text : {&each.path, &each.owner, &each.group, &each.permissions})
            out << '|' << text->getString();
        out << '|' << each.size << '|' << time << '\n';
    }
    return out.str();
}

}  // namespace

TEST(FtpListing, EachKindOfServerIsRead) {
    constexpr struct {
        const char *format, *listing, *entries;
    } cases[] = {
        {"Unix/Linux",
         "total 24\r\n"
         "drwxr-xr-x   2 zoe  staff     4096 Mar  5 14:29 .\r\n"
         "-rw-r--r--   1 zoe  staff     1234 Mar  5 14:29 report final.txt\r\n"
         "-rw-r--r--   1 zoe  staff        1 Jun 21 01:00  blanks \r\n"
         "lrwxrwxrwx   1 zoe  staff        7 Jan 10  2020 bin -> usr/bin\r\n"
         "-rw-r--r--   1 zoe        99 Dez 31 23:59 no group\r\n"
         "d---------   folder      0 Okt  1  2019 Old Mac\r\n",
         "d|.|zoe|staff|drwxr-xr-x|4096|2024-03-05 14:29:00\n"
         "f|report final.txt|zoe|staff|-rw-r--r--|1234|2024-03-05 14:29:00\n"
         "f| blanks |zoe|staff|-rw-r--r--|1|2024-06-21 01:00:00\n"
         "l|bin|zoe|staff||7|2020-01-10 00:00:00\n"
         "f|no group|zoe||-rw-r--r--|99|2023-12-31 23:59:00\n"
         "d|Old Mac|||d---------|0|2019-10-01 00:00:00\n"},
        {"Type 1",
         "03-05-24  02:29PM       <DIR>          My Documents\r\n"
         "12-31-98  12:00AM                 1024 old.txt\r\n"
         "12-31-2023  12:01PM               5000000000 big\r\n",
         "d|My Documents||||0|2024-03-05 14:29:00\n"
         "f|old.txt||||1024|1998-12-31 00:00:00\n"
         "f|big||||5000000000|2023-12-31 12:01:00\n"},
        {"Type 1", "", ""},
        {"Type 1", "total 0\r\n", ""},
        {"OpenVMS",
         "Directory SYS$SYSDEVICE:[ZOE]\r\n\r\n"
         "A_VERY_LONG_NAME_INDEED.TXT;1\r\n"
         "      5/9           12-JAN-2020 10:11    [GROUP,OWNER]   (RWED,RWED,RE,)\r\n"
         "SUBDIR.DIR;1  1/3  2-FEB-2021 01:02:03 [ZOE] (RWE,RWE,RE,)\r\n"
         "SECRET.TXT;1  No privilege for attempted operation\r\n"
         "Total of 3 files, 12/12 blocks.\r\n",
         "f|A_VERY_LONG_NAME_INDEED.TXT;1|[GROUP,OWNER]||(RWED,RWED,RE,)|4608|2020-01-12 10:11:00\n"
         "d|SUBDIR.DIR;1|[ZOE]||(RWE,RWE,RE,)|1536|2021-02-02 01:02:03\n"},
        {"Netware",
         "total 0\r\nd [RWCEAFMS] supervisor      512 Jan 16 18:53 login\r\n- [RWCEAFMS] zoe 214059 Oct 20 2019 a "
         "b\r\n",
         "d|login|supervisor||RWCEAFMS|512|2024-01-16 18:53:00\n"
         "f|a b|zoe||RWCEAFMS|214059|2019-10-20 00:00:00\n"},
        {"AS/400",
         "QSYS            77824 02/23/00 15:09:55 *DIR       QOpenSys/\r\n"
         "QSYS            77824 23.02.00 15:09:55 *STMF      two words\r\n"
         "ZOE             *MEM       FILE.MBR\r\n",
         "d|QOpenSys|QSYS|||77824|2000-02-23 15:09:55\n"
         "f|two words|QSYS|||77824|2000-02-23 15:09:55\n"
         "f|FILE.MBR|ZOE|||0|2024-06-20 00:00:00\n"},
        {"MVS",
         "Volume Unit    Referred Ext Used Recfm Lrecl BlkSz Dsorg Dsname\r\n"
         "WYOSPT 3420   2003/05/21  1  200  FB      80  8053  PS  48-MVS.FILE\r\n"
         "Volume Unit again\r\nWYOSPT 3420   2003/05/21  1  200  FB      80  8053  PS  NOT.THIS\r\n",
         "f|48-MVS.FILE||||8053|2003-05-21 00:00:00\n"},
        {"MVS z/OS", "250 CT=3 BID=0 x\r\nM1 CT=1 x BID=PAY.240305142900 z\r\n226 List complete\r\n",
         "f|PAY.240305142900||||0|2024-03-05 14:29:00\n"},
        {"NonStop Tandem",
         "File         Code             EOF  Last Modification    Owner  RWEP\r\n"
         "ALPHA         101             146  05-Mar-24 14:29:00 255,255 \"nnnn\"\r\n"
         "ALPHA         101             146  06-Mar-24 14:29:00 255,255 \"nnnn\"\r\n",
         "f|ALPHA||||0|2024-03-05 14:29:00\n"},
        {"U1",
         " size   date     time   name \r\n0000123 MAR-05-2024 14:29:00 ALPHA\r\n0 MAR-05-2024 14:29:00 BETA <DIR>\r\n",
         "f|ALPHA||||123|2024-03-05 14:29:00\nf|BETA||||0|2024-03-05 14:29:00\n"},
        {"Connect:Enterprise",
         "-ART--M---  1 box  000123  1024 Mar 12 10:52 PAYROLL   INBOUND\r\n"
         "Total number of batches listed: 1\r\n",
         "f|PAYROLL INBOUND.000123|000123||-ART--M---|1024|2024-03-12 10:52:00\n"},
        {"EDI", "Control # x Sender ID\r\n17 a b SENDER 1024 0305/1429 INVOICE\r\n",
         "f|INVOICE.17|SENDER|||1024|2024-03-05 14:29:00\n"},
        {"GXS", "Filename Sender Class x Size Date Time\r\nORDER ACME EDI x 000100 240305 142900\r\n250 Done\r\n",
         "f|ORDER|ACME|EDI||100|2024-03-05 14:29:00\n"},
        {"Global eXchange Services",
         "Sender      ILOG   Type  Date           Name\r\nACME        12345  EDI   05MAR24 14:29  X\r\n"
         "ACME        12345  EDI   05MAR24.14:29  ORDER\r\n",
         "f|ORDER|ACME|||0|2024-03-05 14:29:00\n"},
        {"Enterprise Gateway", "-ART--M---  1 box  2048 0 Dec 12 10:52 ORDER\r\n226 Transfer complete\r\n",
         "f|ORDER|box||-ART--M---|2048|2024-12-12 10:52:00\n"},
        {"CWAY", "zoe x 000123 05.03 2024 14.29.00 ORDER\r\n", "f|ORDER|zoe|||123|2024-03-05 14:29:00\n"},
        {"Simple One FilePath", "/in/a.txt\r\nb\r\n",
         "?|/in/a.txt||||0|2024-06-20 12:34:56\n?|b||||0|2024-06-20 12:34:56\n"},
        {"Simple Type/Name", "Type  Name\r\ndir   in\r\nfile  a b\r\n",
         "d|in||||0|2024-06-20 12:34:56\nf|a b||||0|2024-06-20 12:34:56\n"},
    };
    for (const auto& each : cases) {
        const Parsed parsed = parse(each.listing);
        EXPECT_EQ(describe(parsed), each.entries) << each.format;
        EXPECT_NE(parsed.log.find(each.format), std::string::npos) << parsed.log;
        // Whatever is cut from it, the rest is read, or not, but nothing worse.
        const std::string whole = each.listing;
        for (size_t size = 0; size < whole.size(); ++size) {
            parse(whole.substr(0, size));
            parse(whole.substr(size));
        }
    }
    EXPECT_NE(parse("no such listing\r\nhas been seen\r\n").log.find("Unrecognized directory listing"),
              std::string::npos);
}

TEST(FtpListing, UnixListingsAreFilteredForServersThatDoNot) {
    const char* listing =
        "-rw-r--r-- 1 zoe staff 1 Mar 5 14:29 a.txt\n-rw-r--r-- 1 zoe staff 1 Mar 5 14:29 b\n"
        "drwxr-xr-x 1 zoe staff 1 Mar 5 14:29 ..\n";
    EXPECT_EQ(parse(listing).listing.size(), 3u);
    EXPECT_EQ(parse(listing, "LIST", "*.txt").listing.size(), 2u);
    EXPECT_EQ(parse(listing, "LIST", "*.txt", true).listing.size(), 1u);
}

TEST(FtpListing, MlsdTellsFacts) {
    // The examples of RFC 3659, 7.7, and lines of servers
    const Parsed parsed = parse(
        "type=cdir;modify=19981107085215;perm=el; tmp\r\n"
        "Type=pdir;Modify=19990112030508;Perm=cpmel; ..\r\n"
        "Size=25730;Modify=19940728095854;Perm=;Type=file;Unique=kY; cap60.pl198.tar.gz\r\n"
        "Type=dir;Modify=19990219183438;Perm=el; bi n\r\n"
        "modify=20240305142900.123;perm=adfrw;size=3;type=OS.unix=symlink;UNIX.owner=0;UNIX.group=1;  led\r\n"
        "type=OS.unix=slink:/target;size=3;modify=20240305142900; link\r\n"
        "type=OS.unix=blkdev;size=3;modify=20240305142900; left out\r\n"
        "type=file;modify=20240305142900; no size\r\n",
        "MLSD");
    EXPECT_EQ(describe(parsed, true),
              "f|cap60.pl198.tar.gz||||25730|1994-07-28 09:58:54\n"
              "d|bi n|||el|0|1999-02-19 18:34:38\n"
              "l| led|0|1|adfrw|3|2024-03-05 14:29:00\n"
              "l|link||||3|2024-03-05 14:29:00\n");
    EXPECT_NE(parsed.log.find("Failed to find size in MLSD line"), std::string::npos);
    EXPECT_EQ(parse("a b\r\n\r\nc", "NLST").listing.size(), 2u);
}

TEST(FtpListing, NamesAreFoundInOtherLetters) {
    FtpListing listing;
    for (const char* name : {"Notes.TXT", "notes.txt", "README"}) {
        qvFileInfo entry;
        entry.path = name;
        listing.addEntry(entry);
    }
    EXPECT_EQ(listing.findEntryIndex("Notes.TXT"), 0);
    EXPECT_EQ(listing.findEntryIndex("notes.txt"), 1);
    EXPECT_EQ(listing.findEntryIndex("ReadMe"), 2);
    EXPECT_EQ(listing.findEntryIndex("none"), -1);
}

TEST(FtpDownloadSize, ServersAnnounceItInTheirOwnWays) {
    constexpr struct {
        const char* reply;
        int64_t bytes;  // -1: not known
        bool isExact;
        const char *greeting = "", *syst = "";
    } cases[] = {
        {"150 Opening BINARY mode data connection for a (1234 bytes).", 1234, true},
        {"150 Data for a (5 bytes).txt (1234 Bytes)", 1234, true},
        {"150 0.5 kbytes to download", 500, false},
        {"150 Opening a (1234)", 1234, true},
        {"150 Opening a (1.5)", -1, true},
        {"150 Opening a (word)", -1, true},
        {"150 Opening data connection for A.TXT;3 (1234 bytes)", -1, false},
        {"150 IMAGE retrieve of a (1234 bytes)", 1234, false},
        {"150 a (99999999999999999999 bytes)", -1, true},
        {"150 a (1234 bytes)", -1, false, "220 EdiBasic FTP Server"},
        {"150 a (0 bytes)", -1, true, "220 IDC FTP Gateway"},
        {"150 a (0 bytes)", 0, true},
        {"150 Here it comes", -1, true},
        {"150 bytes)", -1, true},
    };
    for (const auto& each : cases) {
        const AnnouncedSize size = parseIntermediateRetrReply(each.reply, {each.greeting, each.syst});
        EXPECT_EQ(size.bytes ? int64_t(*size.bytes) : -1, each.bytes) << each.reply;
        EXPECT_EQ(size.isExact, each.isExact) << each.reply;
    }
}

TEST(FtpDownloadSize, DecidesWhetherAllHasCome) {
    using End = DownloadEnd;
    constexpr struct {
        End::Data data;
        uint64_t received;
        int expected, lastStatus;  // -1: not known
        bool complete;
    } cases[] = {
        {End::closed, 10, 10, 226, true},      {End::closed, 9, 10, 226, false},
        {End::closed, 9, -1, 226, true},       {End::closed, 11, 10, 226, true},
        {End::closed, 10, 10, 426, false},     {End::closed, 10, 10, 0, false},
        {End::timedOut, 10, 10, 226, true},    {End::timedOut, 9, 10, 226, false},
        {End::timedOut, 9, -1, 226, true},     {End::aborted, 10, 10, 226, false},
        {End::broken, 10, 10, 226, false},     {End::notWritten, 10, 10, 226, false},
        {End::notInflated, 9, -1, 226, false},
    };
    for (const auto& each : cases) {
        End end{each.data, each.received, {}, each.lastStatus};
        if (each.expected >= 0) end.expected = uint64_t(each.expected);
        EXPECT_EQ(!whyIncomplete(end), each.complete)
            << each.data << ' ' << each.received << ' ' << each.expected << ' ' << each.lastStatus;
    }
}

TEST(FtpLineEnds, GetOneFormWhereverTheyAreCut) {
    const std::string mixed = "a\nb\r\nc\rd\n\n\r\r\ne\r";
    const std::string forms[] = {mixed, "a\r\nb\r\nc\r\nd\r\n\r\n\r\n\r\ne\r\n", "a\nb\nc\nd\n\n\n\ne\n",
                                 "a\rb\rc\rd\r\r\r\re\r"};
    LogNull log;
    for (int mode = 0; mode < 4; ++mode)
        for (size_t cut = 0; cut <= mixed.size(); ++cut) {
            DataBuffer data;
            OutputDataBuffer target(data);
            OutputPipeCrlf pipe(&target, mode);
            EXPECT_TRUE(pipe.writeBytes(mixed.data(), cut, nullptr, log) &&
                        pipe.writeBytes(mixed.data() + cut, mixed.size() - cut, nullptr, log));
            EXPECT_EQ(data.text(), forms[mode]) << mode << ' ' << cut;
        }
}

TEST(FtpOneTimePassword, GivesTheAnswersOfTheRfc) {
    // RFC 2289, appendix C
    constexpr struct {
        const char *algorithm, *phrase, *seed;
        int count;
        const char* answer;
    } cases[] = {
        {"otp-md4", "This is a test.", "TeSt", 0, "D185 4218 EBBB 0B51 "},
        {"otp-md4", "OTP's are good", "correct", 99, "3F3B F4B4 145F D74B "},
        {"otp-md5", "This is a test.", "TeSt", 0, "9E87 6134 D904 99DD "},
        {"otp-md5", "AbCdEfGhIjK", "alpha1", 1, "7CD3 4C10 40AD D14B "},
        {"otp-sha1", "This is a test.", "TeSt", 0, "BB9E 6AE1 979D 8FF4 "},
        {"otp-sha1", "OTP's are good", "correct", 99, "4F29 6A74 FE15 67EC "},
    };
    for (const auto& each : cases) {
        OtpChallenge challenge;
        const std::string reply = std::string("331 ") + each.algorithm + " " + std::to_string(each.count) + " " +
                                  each.seed + " ext, Password required for skey";
        ASSERT_TRUE(challenge.parse(reply)) << reply;
        StringBuffer answer;
        computeOtpResponse(each.phrase, challenge, answer);
        EXPECT_STREQ(answer.getString(), each.answer) << reply;
    }
}
