#pragma once

#include <functional>
#include <vector>

#include "core/DataBuffer.h"
#include "core/Guarded.h"
#include "core/Ref.h"
#include "core/StringBuffer.h"

namespace quarvel {

class LogBase;
class QuarvelSysTime;

// Keeps byte items under text keys (for HTTP: URLs) in files, spread over root directories and numbered folders in
// them. Items may have a date on which they expire, and an ETag. Several objects and programs may share a root.
class DiskCache final : public RefCountedObject {
public:
    struct Item {
        DataBuffer bytes;
        double expires = 0;  // days since 1899-12-30, local time; 0: never
        StringBuffer etag;

        bool isExpired() const { return isPast(expires); }
    };
    static bool isPast(double expires);
    // A time without a year never comes.
    static double expiryOf(const QuarvelSysTime& time);

    void addRoot(TextView path);  // unless it is there
    void clearRoots();
    bool getRoot(int index, StringBuffer& out, LogBase& log) const;
    int getNumRoots() const;
    int getLevel() const;
    void setLevel(int level);

    // Where an item is, or would be.
    bool getCacheFilePath(TextView key, StringBuffer& out, LogBase& log) const;
    bool isCached(TextView key, LogBase& log) const;
    // A missing item fails without a message.
    bool readCacheFile(TextView key, Item& out, LogBase& log) const;
    // Expiry and ETag alone, for who asks for one of them.
    enum class HeaderPart { etag = 2, expiry = 3 };
    bool readCacheHeader(TextView key, HeaderPart part, Item& out, LogBase& log) const;
    bool saveToCache(TextView key, double expires, TextView etag, std::span<const uint8_t> bytes, LogBase& log) const;
    bool updateCacheFileExpiration(TextView key, double expires, LogBase& log) const;
    bool deleteItem(TextView key, LogBase& log) const;

    // Each gives the number of files that it deleted. Files that are no cache's stay.
    int deleteAll(LogBase& log) const;
    int deleteAllExpired(LogBase& log) const;
    int deleteOlder(const QuarvelSysTime& than, LogBase& log) const;

private:
    struct Places {
        std::vector<std::string> roots;  // with a "/" at the end
        int level = 0;                   // of numbered folders, 0 to 2
    };
    using Wanted = std::function<bool(const std::string& path, int64_t modified)>;
    int deleteFiles(const Wanted& wanted, LogBase& log) const;

    Guarded<Places> m_places;
};

}  // namespace quarvel
