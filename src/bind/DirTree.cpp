#include "api/DirTree.h"

#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsDirTree::get_BaseDir, &ClsDirTree::put_BaseDir>("BaseDir"),
    property<&ClsDirTree::get_DoneIterating>("DoneIterating"),
    property<&ClsDirTree::get_FileSize32>("FileSize32"),
    property<&ClsDirTree::get_FileSize64>("FileSize64"),
    property<&ClsDirTree::get_FileSizeStr>("FileSizeStr"),
    property<&ClsDirTree::get_FullPath>("FullPath"),
    property<&ClsDirTree::get_FullUncPath>("FullUncPath"),
    property<&ClsDirTree::get_IsDirectory>("IsDirectory"),
    property<&ClsDirTree::get_Recurse, &ClsDirTree::put_Recurse>("Recurse"),
    property<&ClsDirTree::get_RelativePath>("RelativePath"),
    method<&ClsDirTree::AdvancePosition>("AdvancePosition"),
    method<&ClsDirTree::BeginIterate>("BeginIterate"),
};

extern constinit const ClassBinding dirTreeBinding = classBinding<ClsDirTree>("DirTree", members);

}  // namespace quarvel
