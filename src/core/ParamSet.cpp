#include "core/ParamSet.h"

#include "core/Ascii.h"

namespace quarvel {

namespace {

// "+" is a blank, "%" and two digits a byte; a "%" without them stands for itself.
StringBuffer decodeQueryText(std::string_view text) {
    StringBuffer out;
    out.ensureExtraCapacity(text.size());
    for (size_t i = 0; i < text.size(); ++i) {
        int high = text[i] == '%' && i + 2 < text.size() ? hexValue(text[i + 1]) : -1;
        int low = high >= 0 ? hexValue(text[i + 2]) : -1;
        if (low >= 0) i += 2;
        out.appendChar(low >= 0 ? uint8_t(high << 4 | low) : text[i] == '+' ? ' ' : uint8_t(text[i]));
    }
    return out;
}

}  // namespace

bool StringPair::findPairValue(const ExtPtrArray<StringPair>& pairs, TextView key, StringBuffer& out) {
    out.weakClear();
    for (const auto& pair : pairs)
        if (pair->getKeySb().equals(key)) return out.appendSb(pair->getValueSb());
    return false;
}

bool _qvParamSet::addParam(TextView name, TextView value, bool allowDuplicates) {
    if (name.isNone()) return false;
    StringPair param(name, value);  // the arguments may belong to what goes
    if (!allowDuplicates) removeParam(param.getKeySb(), true);
    m_params.push_back(std::move(param));
    return true;
}

bool _qvParamSet::getParam(int index, StringBuffer& name, StringBuffer& value) const {
    if (index < 0 || index >= getNumParams()) return false;
    return name.appendSb(m_params[index].getKeySb()) && value.appendSb(m_params[index].getValueSb());
}

int _qvParamSet::findParam(TextView name) const {
    if (name.isNone()) return -1;
    for (size_t i = 0; i < m_params.size(); ++i)
        if (m_params[i].getKeySb().equals(name)) return int(i);
    return -1;
}

bool _qvParamSet::getParamValue(TextView name, StringBuffer& out) const {
    int index = findParam(name);
    return index >= 0 && out.appendSb(m_params[index].getValueSb());
}

bool _qvParamSet::removeParam(TextView name, bool all) {
    if (name.isNone()) return false;
    StringBuffer wanted(name);
    if (all)
        std::erase_if(m_params, [&](const StringPair& param) { return param.getKeySb().equals(wanted); });
    else if (int index = findParam(wanted); index >= 0)
        m_params.erase(m_params.begin() + index);
    return true;
}

bool _qvParamSet::addQueryParams(TextView query, bool lowercaseNames) {
    ExtPtrArraySb parts;
    StringBuffer(query).split(parts, '&', true, true);
    for (const auto& part : parts) {
        std::string_view text = part->view();
        size_t equals = text.find('=');
        if (text.empty() || equals == 0) continue;
        StringPair param;
        param.getKeySb() = decodeQueryText(text.substr(0, equals));
        if (lowercaseNames) param.getKeySb().toLowerCase();
        if (equals != text.npos) param.getValueSb() = decodeQueryText(text.substr(equals + 1));
        m_params.push_back(std::move(param));
    }
    return true;
}

void _qvParamSet::substituteAll(StringBuffer& text) const {
    for (const StringPair& param : m_params) text.replaceAllOccurrences(param.getKeySb(), param.getValueSb());
}

void _qvParamSet::sortByName(bool ascending) {
    std::ranges::stable_sort(m_params, [=](const StringPair& a, const StringPair& b) {
        return ascending ? a.getKeySb().view() < b.getKeySb().view() : b.getKeySb().view() < a.getKeySb().view();
    });
}

}  // namespace quarvel
