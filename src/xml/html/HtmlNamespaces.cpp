#include "xml/html/HtmlNamespaces.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "core/StringBuffer.h"
#include "xml/TreeNode.h"

namespace quarvel {

namespace {

constexpr std::string_view declaration = "xmlns:";

// What documents of office programs and drawings have
constexpr std::pair<std::string_view, std::string_view> usual[] = {
    {"o", "urn:schemas-microsoft-com:office:office"},
    {"v", "urn:schemas-microsoft-com:vml"},
    {"w", "urn:schemas-microsoft-com:office:word"},
    {"x", "urn:schemas-microsoft-com:office:excel"},
    {"m", "http://schemas.microsoft.com/office/2004/12/omml"},
    {"st1", "urn:schemas-microsoft-com:office:smarttags"},
    {"svg", "http://www.w3.org/2000/svg"},
    {"xlink", "http://www.w3.org/1999/xlink"},
};

using Names = std::set<std::string, std::less<>>;

class PrefixReader {
public:
    explicit PrefixReader(TreeNode& root) : m_root(root) {}

    void run() {
        for (TreeNode* node = &m_root; node; node = node->following(m_root)) {
            while (!m_inScope.empty() && m_inScope.back().end == node) {
                m_declared.erase(m_inScope.back().prefix);
                m_inScope.pop_back();
            }
            readDeclarations(*node);
            use(node->getTag());
            AttributeSet::Pair pair;
            for (size_t position = 0; node->attributes() && node->attributes()->next(position, pair);) use(pair.name);
        }
        for (const std::string& prefix : m_missing)
            m_root.addAttribute(std::string(declaration) + prefix, namespaceOf(prefix));
    }

private:
    void readDeclarations(TreeNode& node) {
        std::vector<std::string> useless;
        AttributeSet::Pair pair;
        for (size_t position = 0; node.attributes() && node.attributes()->next(position, pair);) {
            if (!pair.name.starts_with(declaration)) continue;
            const std::string prefix(pair.name.substr(declaration.size()));
            if (pair.value.empty() || prefix == "xml" || prefix == "xmlns") {
                useless.emplace_back(pair.name);  // XML has no such
                continue;
            }
            m_known.try_emplace(prefix, pair.value);
            if (m_declared.insert(prefix).second) m_inScope.push_back({node.followingOutside(m_root), prefix});
        }
        for (const std::string& name : useless) node.removeAttribute(name);
    }

    void use(std::string_view name) {
        const size_t colon = name.find(':');
        if (colon == name.npos) return;
        const std::string_view prefix = name.substr(0, colon);
        if (prefix != "xml" && prefix != "xmlns" && !m_declared.contains(prefix) && !m_missing.contains(prefix))
            m_missing.emplace(prefix);
    }

    std::string namespaceOf(const std::string& prefix) const {
        if (const auto known = m_known.find(prefix); known != m_known.end()) return known->second;
        for (auto& [name, uri] : usual)
            if (name == prefix) return std::string(uri);
        StringBuffer name(prefix);
        name.percentEncodeRfc3986();
        return "urn:html-prefix:" + std::string(name.view());
    }

    struct Scope {
        const TreeNode* end;  // the first element behind it
        std::string prefix;
    };
    TreeNode& m_root;
    std::vector<Scope> m_inScope;
    Names m_declared, m_missing;
    std::map<std::string, std::string> m_known;
};

}  // namespace

void declareMissingPrefixes(TreeNode& root) { PrefixReader(root).run(); }

}  // namespace quarvel
