#pragma once

#include "CodecSamples.h"
#include "Program.h"
#include "PythonJudge.h"
#include "TempFolder.h"
#include "archive/zip/ZipArchive.h"
#include "archive/zip/ZipNewEntry.h"

// A zip archive, in a folder where other programs find it.
class ZipFixture : public TempFolder {
protected:
    using XString = quarvel::XString;

    std::string run(const std::string& command) { return runProgram("sh -c 'cd " + folder + " && " + command + "'"); }
    bool unzipAccepts(const std::string& name) {
        return run("unzip -P geheim -t " + name).find("No errors detected") != std::string::npos;
    }
    bool open(const std::string& name) { return zip.openZip(folder + name, false, {}, errors); }
    bool writeTo(const std::string& name) {
        zip.system().settings.change([&](auto& settings) { settings.fileName = XString(folder + name); });
        return zip.writeZip({}, errors);
    }
    void set(int encryption, const char* password) {
        zip.system().settings.change([&](auto& settings) { settings.chooseEncryption(encryption); });
        zip.system().setEncryptPassword(password);
        zip.system().setDecryptPassword(password);
    }
    quarvel::ZipEntryBase* find(quarvel::TextView name) { return zip.system().findEntryByName(name); }
    quarvel::ZipEntryBase& add(quarvel::TextView name, const std::string& content) {
        const std::span bytes(reinterpret_cast<const uint8_t*>(content.data()), content.size());
        return *zip.system().getEntryById(zip.appendDataEntry(name, bytes, errors));
    }
    // "-" for what can't be unpacked
    std::string contentOf(quarvel::TextView name) {
        quarvel::ZipEntryBase* entry = find(name);
        quarvel::DataBuffer out;
        quarvel::OutputDataBuffer output(out);
        return entry && entry->inflateToOutput(output, {}, errors) ? std::string(out.text()) : "-";
    }
    int unzip() {
        int count;
        return zip.unzipFromBaseDir(XString(folder + "out"), {}, count, {}, errors) ? count : -1;
    }

    quarvel::ZipArchive zip;
    codecs::ErrorLog errors;
};
