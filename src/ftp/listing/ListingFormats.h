#pragma once

#include "core/LogBase.h"
#include "ftp/listing/ListingReader.h"

namespace quarvel {

// What servers of many kinds write when they list a directory. Each parser leaves out the lines that it cannot read.

// MLSD (RFC 3659, 7): the only form that is made to be read by programs.
void parseMlsdEntries(const ListingReader& in, LogBase& log);
// NLST: names alone
void parseNlstEntries(const ListingReader& in, LogBase& log);
// LIST: finds out which of the forms below it is. Without one, there are no entries.
FtpListingFormat parseDirListing(const ListingReader& in, bool quiet, LogBase& log);

// Files of an operating system (CommonListings.cpp, HostListings.cpp)
void populateFromUnix(const ListingReader& in);
void populateFromType1(const ListingReader& in);  // Windows: 03-05-24  02:29PM  <DIR>  My Documents
void populateFromOpenVms(const ListingReader& in);
void populateFromNetware(const ListingReader& in);
void populateFromAs400(const ListingReader& in);
void populateFromMvs(const ListingReader& in);
void populateFromMvsZos(const ListingReader& in);
void populateFromNonStopTandem(const ListingReader& in);
void populateFromU1(const ListingReader& in);
void populateFromSimpleFilePaths(const ListingReader& in);
void populateFromSimpleTypeName(const ListingReader& in);

// Batches in the mailboxes of companies (MailboxListings.cpp)
void populateFromConnectEnterprise(const ListingReader& in);
void populateFromEdi(const ListingReader& in);
void populateFromGxs(const ListingReader& in);
void populateFromGlobalExchangeSvcs(const ListingReader& in);
void populateFromEnterpriseGateway(const ListingReader& in);
void populateFromCway(const ListingReader& in);

}  // namespace quarvel
