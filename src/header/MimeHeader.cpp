#include "header/MimeHeader.h"

#include <algorithm>
#include <unordered_map>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "core/PtrArray.h"
#include "core/TextHash.h"
#include "core/Wildcard.h"
#include "header/Boundary.h"
#include "text/CharsetNames.h"

namespace quarvel {

namespace {

bool isContentField(const MimeField& field) {
    return field.nameEquals("Content-Type") || field.nameEquals("Content-Transfer-Encoding") ||
           field.nameEquals("Content-Disposition");
}

}  // namespace

template <class Match>
void MimeHeader::removeFields(Match match) {
    std::erase_if(m_fields, [&](const std::unique_ptr<MimeField>& field) { return match(*field); });
}

int MimeHeader::outputCodePage(int codePage) const {
    if (codePage == 0) codePage = m_headerCodePage;
    return codePage == 0 || codePage == codepage::utf7 ? codepage::utf8 : codePage;
}

void MimeHeader::getMimeHeader(StringBuffer& out, TextView skippedPrefix, int codePage, bool contentFieldsOnly,
                               LogBase& log) const {
    LogContextExitor context(log, "getMimeHeader");
    codePage = outputCodePage(codePage);
    for (auto& field : m_fields) {
        if (!skippedPrefix.empty() && field->name().beginsWithNoCase(skippedPrefix)) continue;
        if (contentFieldsOnly && !isContentField(*field)) continue;
        field->appendMfEncoded(out, codePage, m_control, log);
        out.appendCrlf();
    }
    while (out.endsWith("\n")) out.shorten(2);
}

void MimeHeader::addMimeField(TextView name, TextView value, bool atTop, LogBase& log) {
    if (value.isNone()) return;
    auto field = MimeField::createNewObject();
    field->mfSetContents(name, value, m_control, log);
    if (field->name().isEmpty()) return;
    m_fields.insert(atTop ? m_fields.begin() : m_fields.end(), std::move(field));
}

void MimeHeader::replaceOrAddMimeField(TextView name, TextView value, const Change& change, LogBase& log) {
    if (name.empty()) return;
    if (value.isNone() || (!change.allowEmpty && StringBuffer(value).isWhitespaceOnly())) {
        removeMimeField(name, true);
        return;
    }
    MimeField* field = findField(name);
    if (!field) {
        addMimeField(name, value, change.atTop, log);
        return;
    }
    // The texts may be of a field that goes.
    StringBuffer newName(name), newValue(value);
    removeFields([&](const MimeField& other) { return &other != field && other.nameEquals(newName); });
    field->mfSetContents(newName, newValue, m_control, log);
}

void MimeHeader::removeMimeField(TextView name, bool all) {
    if (name.empty()) return;
    StringBuffer removed(name);
    bool done = false;
    removeFields([&](const MimeField& field) {
        if (done || !field.nameEquals(removed)) return false;
        done = !all;
        return true;
    });
}

void MimeHeader::removeFieldsWithPrefix(TextView prefix) {
    if (!prefix.empty()) removeFields([&](const MimeField& field) { return field.name().beginsWithNoCase(prefix); });
}

void MimeHeader::keepOnlyContentFields() {
    removeFields([](const MimeField& field) { return !isContentField(field); });
}

void MimeHeader::moveFieldToEnd(TextView name) {
    auto at = std::find_if(m_fields.begin(), m_fields.end(), [&](auto& field) { return field->nameEquals(name); });
    if (at != m_fields.end()) std::rotate(at, at + 1, m_fields.end());
}

void MimeHeader::collapseMultiple(TextView name, LogBase& log) {
    LogContextExitor context(log, "collapseMultiple");
    MimeField* first = findField(name);
    if (!first) return;
    StringBuffer joined(first->value());
    bool several = false;
    removeFields([&](const MimeField& field) {
        if (&field == first || !field.nameEquals(first->name())) return false;
        joined.append2(",", field.value());
        return several = true;
    });
    if (!several) return;
    if (log.isVerbose()) log.LogInfo("Updating MIME field...");
    first->setValue(joined);
}

void MimeHeader::replaceInValues(TextView find, TextView by, LogBase& log) {
    if (find.empty()) return;
    for (auto& field : m_fields) {
        StringBuffer value(field->value());
        if (value.replaceAllOccurrences(find, by.isNone() ? TextView("") : by) == 0) continue;
        field->setValue(value);
        if (log.isVerbose())
            log.LogInfo("updated " + std::string(field->name().view()) + " to [" +
                        MimeField::maskedValue(field->name(), field->value()) + "]");
    }
}

void MimeHeader::setAllowEncoding(bool allow) {
    for (auto& field : m_fields) field->setAllowEncoding(allow);
}

void MimeHeader::mergeFrom(const MimeHeader& other, LogBase& log) {
    if (this == &other) return;
    const auto nameOf = [](const MimeField& field) { return inSmallLetters(field.name().view()); };
    // The first field of each name there, and the one here whose place it takes
    std::unordered_map<std::string, std::pair<const MimeField*, MimeField*>, TextHash> firsts;
    for (auto& field : other.m_fields) firsts.try_emplace(nameOf(*field), field.get(), nullptr);
    removeFields([&](MimeField& own) {
        const auto found = firsts.find(nameOf(own));
        if (found == firsts.end()) return false;
        auto& [theirs, place] = found->second;
        if (place || theirs->value().isWhitespaceOnly()) return true;
        place = &own;
        return false;
    });
    for (auto& field : other.m_fields) {
        const auto [first, place] = firsts.at(nameOf(*field));
        // One that stands there several times does so here, too.
        if (first == field.get() && place)
            place->mfSetContents(field->name(), field->value(), m_control, log);
        else if (first != field.get() || !field->value().isWhitespaceOnly())
            appendMimeField(field->name(), field->value(), log);
    }
}

void MimeHeader::copyFrom(const MimeHeader& other) {
    if (this == &other) return;
    copyFieldsFrom(other);
    m_headerCodePage = other.m_headerCodePage;
    m_allowHeaderFolding = other.m_allowHeaderFolding;
    m_control.m_httpMode = other.m_control.m_httpMode;
    m_control.m_emailMode = other.m_control.m_emailMode;
}

void MimeHeader::copyFieldsFrom(const MimeHeader& other) {
    if (this == &other) return;
    clear();
    m_fields.reserve(other.m_fields.size());
    for (auto& field : other.m_fields) m_fields.push_back(field->cloneMimeField());
}

void MimeHeader::clear() {
    m_fields.clear();
    m_headerCodePage = 0;
}

MimeField* MimeHeader::findField(TextView name) const {
    if (name.empty()) return nullptr;
    for (auto& field : m_fields)
        if (field->nameEquals(name)) return field.get();
    return nullptr;
}

bool MimeHeader::getMimeFieldUtf8(TextView name, StringBuffer& out) const {
    const MimeField* field = findField(name);
    return field && out.appendSb(field->value());
}

bool MimeHeader::getSubFieldUtf8(TextView name, TextView parameter, StringBuffer& out) const {
    StringBuffer wanted(parameter);
    out.weakClear();
    const MimeField* field = findField(name);
    if (!field || wanted.isEmpty() || !field->value().containsNoCase(wanted)) return false;
    ExtPtrArraySb parts;
    field->value().split(parts, ';', true, true);
    StringBuffer partName, value;
    for (auto& part : parts) {
        if (!part->containsChar('=')) continue;
        partName.weakClear();
        value.weakClear();
        part->splitNameValue(partName, value, true);
        if (!partName.equalsNoCase(wanted)) continue;
        value.replaceAllOccurrences("\\\"", "\"");
        return out.appendSb(value);
    }
    return false;
}

bool MimeHeader::hasFieldWithValue(TextView name, TextView value) const {
    return std::any_of(m_fields.begin(), m_fields.end(),
                       [&](auto& field) { return field->nameEquals(name) && field->value().equalsNoCase(value); });
}

bool MimeHeader::fieldValueMatches(TextView name, TextView pattern, bool ignoreCase) const {
    return std::any_of(m_fields.begin(), m_fields.end(), [&](auto& field) {
        return field->nameEquals(name) && field->value().matchesWildcard(pattern, !ignoreCase);
    });
}

MimeField* MimeHeader::getFieldAt(int index) const {
    return index >= 0 && index < getNumFields() ? m_fields[size_t(index)].get() : nullptr;
}

bool MimeHeader::getFieldNameByIndex(int index, StringBuffer& out) const {
    const MimeField* field = getFieldAt(index);
    return field && out.appendSb(field->name());
}

bool MimeHeader::getFieldValueByIndex(int index, StringBuffer& out) const {
    const MimeField* field = getFieldAt(index);
    return field && out.appendSb(field->value());
}

bool MimeHeader::getAddBoundary(StringBuffer& out, LogBase& log) {
    LogContextExitor context(log, "getAddBoundary");
    if (getSubFieldUtf8("Content-Type", "boundary", out)) return true;
    const MimeField* type = findField("Content-Type");
    if (!type || !type->value().beginsWithNoCase("multipart")) return false;
    generateMimeBoundary(out);
    StringBuffer value(type->value());
    value.append2("; boundary=", out);
    replaceOrAddMimeField("Content-Type", value, {}, log);
    return true;
}

size_t MimeHeader::estimateSize() const {
    size_t size = 0;
    for (auto& field : m_fields) size += field->estimateSize();
    return size;
}

}  // namespace quarvel
