#pragma once

#include <deque>

#include "core/ClsBase.h"
#include "platform/Directory.h"

namespace quarvel {

// Walks a directory tree one entry at a time: all entries of a directory by name, then those of its
// subdirectories. Linked directories are entries, and are not entered.
class ClsDirTree final : public ClsBase {
public:
    ClsDirTree();

    void get_BaseDir(XString& out) const;
    void put_BaseDir(const XString& path);
    bool get_Recurse() const { return m_recurse; }
    void put_Recurse(bool recurse) { m_recurse = recurse; }

    bool BeginIterate();
    bool AdvancePosition();
    bool get_DoneIterating() const { return m_done; }

    // Of the current entry; empty without one
    bool get_IsDirectory() const;
    int get_FileSize32() const;  // 0 from 2 GB on
    int64_t get_FileSize64() const;
    void get_FileSizeStr(XString& out) const;
    void get_FullPath(XString& out) const;
    void get_FullUncPath(XString& out) const { get_FullPath(out); }
    void get_RelativePath(XString& out) const;

private:
    bool advance(LogBase& log);
    std::string fullPath() const;

    std::string m_baseDir;
    std::atomic<bool> m_recurse{true};
    std::atomic<bool> m_done{true};
    std::deque<std::string> m_waiting;  // directories still to be listed
    std::string m_directory;            // the one being listed, with its "/"
    platform::Directory m_listing;
};

}  // namespace quarvel
