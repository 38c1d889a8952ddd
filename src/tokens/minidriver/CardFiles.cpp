/*
 * Reads, writes, deletes and lists files on the card through the functions in m_data, and keeps
 * what is remembered of the folder "mscp" in step with them. The public methods take the lock;
 * readCardFile and readMap take none and count on their caller for it. A change in "mscp" drops
 * the certificate remembered under that file name, and a change of "cmapfile" also replaces or
 * empties m_map. An empty m_map makes readMap go to the card again.
 */
#include "core/ByteReader.h"
#include "tokens/minidriver/CardContext.h"

namespace quarvel {

namespace {

// A folder and a file as minidrivers take them.
struct CardPath {
    // Copies both texts, so that they end in a zero and live as long as this object, which must
    // outlast the call that uses its pointers.
    CardPath(TextView folder, TextView name, LogBase& log) : m_folder(folder.view()), m_name(name.view()) {
        log.LogData("dirName", m_folder.empty() ? "(root)" : m_folder.c_str());
        log.LogData("fileName", m_name);
    }
    // Null stands for the root.
    const char* folder() const { return m_folder.empty() ? nullptr : m_folder.c_str(); }
    const char* name() const { return m_name.c_str(); }

private:
    std::string m_folder, m_name;
};

}  // namespace

// Replaces the output.
uint32_t CardContext::readCardFile(TextView folder, TextView name, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "cardReadFile");
    out.clear();
    // There is no result from a minidriver here, so 1 stands in as a failure.
    if (!m_data.pfnCardReadFile) return (failWithoutContext(log), 1);
    const CardPath path(folder, name, log);
    // Frees the minidriver's block on every way out, also when the call fails but has left one.
    Given<uint8_t> data;
    const uint32_t result = call(m_data.pfnCardReadFile, path.folder(), path.name(), 0u, &data.data, &data.size);
    if (result) {
        failed(result, log);
        if (data.data) log.LogDataUint32("pcbData", data.size);
        return result;
    }
    out.append(data.bytes());
    return 0;
}

bool CardContext::readFile(TextView folder, TextView name, DataBuffer& out, LogBase& log) {
    CritSecExitor lock(this);
    return readCardFile(folder, name, out, log) == 0;
}

bool CardContext::writeFile(TextView folder, TextView name, const DataBuffer& data, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "cardWriteFile");
    if (!m_data.pfnCardWriteFile) return failWithoutContext(log);
    const CardPath path(folder, name, log);
    const auto size = uint32_t(data.getSize());
    const auto write = [&] {
        return call(m_data.pfnCardWriteFile, path.folder(), path.name(), 0u, data.getData(), size);
    };
    // Tries to write first and creates the file only when it is missing. The result that counts is
    // then that of the second write, or that of the creation if this fails.
    uint32_t result = write();
    constexpr uint32_t everybodyReads = 1;
    if (result == CARD_FILE_NOT_FOUND && m_data.pfnCardCreateFile) {
        result = call(m_data.pfnCardCreateFile, path.folder(), path.name(), size, everybodyReads);
        if (!result) result = write();
    }
    if (result) {
        log.LogDataUint32("pcbData", size);
        return failed(result, log);
    }
    // Nothing is remembered of files in other folders.
    if (folder.view() != "mscp") return true;
    // A caller may pass m_map.bytes itself after changing it; copying it onto itself is then left
    // out.
    if (name.view() == "cmapfile" && &data != &m_map.bytes) m_map.bytes.copyFrom(data);
    m_certificates.erase(std::string(name.view()));
    return true;
}

bool CardContext::deleteFile(TextView folder, TextView name, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "cardDeleteFile");
    if (!m_data.pfnCardDeleteFile) return failWithoutContext(log);
    const CardPath path(folder, name, log);
    const uint32_t result = call(m_data.pfnCardDeleteFile, path.folder(), path.name(), 0u);
    if (result) return failed(result, log);
    if (folder.view() != "mscp") return true;
    // The next readMap asks the card instead of using the old map.
    if (name.view() == "cmapfile") m_map.bytes.clear();
    m_certificates.erase(std::string(name.view()));
    return true;
}

// Replaces the output.
bool CardContext::listFiles(TextView folder, std::vector<std::string>& out, LogBase& log) {
    CritSecExitor lock(this);
    out.clear();
    if (!m_data.pfnCardEnumFiles) return failWithoutContext(log);
    const std::string name(folder.view());
    Given<char> names;
    const uint32_t result =
        call(m_data.pfnCardEnumFiles, name.empty() ? nullptr : name.c_str(), &names.data, &names.size, 0u);
    if (result) return failed(result, log);
    // The names stand one after the other, each with a zero behind it, and an empty one ends the
    // list: "a", 0, "bc", 0, 0 gives "a" and "bc".
    ByteReader reader(names.bytes());
    for (std::string_view file; reader.untilZero(file) && !file.empty();) {
        if (log.isVerbose()) log.LogData("filename", file);
        out.emplace_back(file);
    }
    return true;
}

// The result is 0 when the map is already known, else what readCardFile returned, so callers can
// tell errors apart. An empty file counts as success but is read again next time.
bool CardContext::readMap(uint32_t& result, LogBase& log) {
    result = 0;
    if (!m_map.bytes.isEmpty()) return true;
    LogContextExitor context(log, "readCmapFile");
    result = readCardFile("mscp", "cmapfile", m_map.bytes, log);
    return !result;
}

}  // namespace quarvel
