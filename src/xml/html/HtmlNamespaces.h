#pragma once

namespace quarvel {

class TreeNode;

// Pages use prefixes without a word of what they stand for, as in "<o:p>", and programs that read XML refuse those.
// Declares them at the root, with the namespace that the page names elsewhere or the one that is usual.
void declareMissingPrefixes(TreeNode& root);

}  // namespace quarvel
