#include "api/DirTree.h"

#include "bind/binding.h"

namespace quarvel {

// Walks through a folder: set BaseDir, call BeginIterate, then AdvancePosition until DoneIterating. Each step shows one
// file or folder, all of a folder first, then those of the folders in it.
static constexpr Member members[] = {
    // The current folder at first.
    property<&ClsDirTree::get_BaseDir, &ClsDirTree::put_BaseDir>("BaseDir"),
    // True before BeginIterate, and when all have been shown. The other properties are empty then.
    property<&ClsDirTree::get_DoneIterating>("DoneIterating"),
    // 0 from 2 GB on. FileSize64 knows larger ones.
    property<&ClsDirTree::get_FileSize32>("FileSize32"),
    property<&ClsDirTree::get_FileSize64>("FileSize64"),
    // As text.
    property<&ClsDirTree::get_FileSizeStr>("FileSizeStr"),
    property<&ClsDirTree::get_FullPath>("FullPath"),
    // As FullPath.
    property<&ClsDirTree::get_FullUncPath>("FullUncPath"),
    // Of a link: what it leads to. The walk doesn't enter links.
    property<&ClsDirTree::get_IsDirectory>("IsDirectory"),
    // True, as at first, goes into the folders, too.
    property<&ClsDirTree::get_Recurse, &ClsDirTree::put_Recurse>("Recurse"),
    // From BaseDir on.
    property<&ClsDirTree::get_RelativePath>("RelativePath"),
    // False at the end.
    method<&ClsDirTree::AdvancePosition>("AdvancePosition"),
    // Shows the first one. False when there is none, which need be no failure: the folder may be empty.
    method<&ClsDirTree::BeginIterate>("BeginIterate"),
};

extern constinit const ClassBinding dirTreeBinding = classBinding<ClsDirTree>("DirTree", members);

}  // namespace quarvel
