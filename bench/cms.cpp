// Measures signing and checking a detached file of 1 GB against hashing it, and the memory that messages of 100 MB
// take.

#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <string>

#include "MustHold.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/pk/RsaEngine.h"
#include "io/FileDataSource.h"
#include "pki/cms/Cades.h"
#include "pki/cms/CmsSigning.h"
#include "pki/cms/Enveloping.h"
#include "pki/cms/Pkcs7.h"
#include "pki/x509/CertificateFile.h"

using namespace quarvel;

namespace {

// Makes a throwaway signer with the openssl program, writes a large file to a temporary folder and
// times hashing, signing and checking it in turns. After that it takes the peak memory of those
// two operations, and of signing, checking, enveloping and opening a message held in memory. The
// steps hand their results on through shared buffers, so signing has to come before checking and
// enveloping before opening. Memory figures come from /proc, which ties the program to Linux.
LogNull log;
// The process number keeps two simultaneous runs apart. File names are appended directly, so the
// folder must end in a slash, and it must be declared before the path that is built from it.
const std::string folder = "/tmp/quarvel-bench-" + std::to_string(getpid()) + "/", path = folder + "content";

// The option -nodes leaves the private key without a passphrase, so it can be loaded below with
// none. The key is attached last, once both files have been read.
Ref<Certificate> signer() {
    const std::string command = "cd " + folder +
                                " && openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=bench "
                                "-keyout key -out pem 2>/dev/null";
    mustHold(std::system(command.c_str()) == 0, "openssl req");
    CertificateFile file;
    _qvPublicKey key;
    DataBuffer pem;
    mustHold(file.loadFile(folder + "pem", nullptr, log) && pem.loadFileUtf8(folder + "key", log) &&
                 key.loadAnyFormat(pem, log) && file.primary()->setPrivateKey(key, log),
             "the signer");
    return file.primary();
}

double seconds(const std::function<void()>& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// The most that the process had in memory during the work, beyond what it had before, in MB.
double peak(const std::function<void()>& work) {
    // A line looks like "VmRSS:   123456 kB". atof skips the blanks after the colon and stops at
    // the unit, and the division turns 123456 kB into 120.6 MB. A field that isn't found gives 0.
    const auto status = [](const char* field) {
        std::ifstream file("/proc/self/status");
        for (std::string line; std::getline(file, line);)
            if (line.starts_with(field)) return std::atof(line.c_str() + line.find(':') + 1) / 1024;
        return 0.0;
    };
    // Writing 5 here makes the kernel set the peak, VmHWM, back to the present size; otherwise an
    // earlier and higher peak would hide that of this work. The temporary stream is closed at the
    // end of the statement, before the next reading.
    std::ofstream("/proc/self/clear_refs") << "5";
    const double before = status("VmRSS");
    work();
    return status("VmHWM") - before;
}

}  // namespace

int main() {
    // Without -p, mkdir fails if the folder exists, so nothing old gets mixed in.
    mustHold(std::system(("mkdir " + folder).c_str()) == 0, "a folder");
    // The one certificate serves both as signer and, further down, as recipient.
    const CertificateIndex::List people{signer()};
    const _clsCades options;
    auto store = makeRef<SystemCerts>();
    DataBuffer signature;
    {
        // The braces around this close the stream, and so flush it, before anyone reads the file.
        std::ofstream file(path, std::ios::binary);
        std::string block(1 << 20, 'x');
        // The comma operator first sets byte i of the block and then yields the block for writing,
        // so the file isn't 1024 copies of the same megabyte. The index stays below 1024, far
        // inside the block.
        for (int i = 0; i < 1024; ++i) file << (block[size_t(i)] = char(i), block);
    }

    // Opens the file anew for each use, so that every pass reads it from the start.
    const auto withFile = [&](const std::function<bool(_qvDataSource&)>& use) {
        _qvFileDataSource file;
        mustHold(file.openDataSourceFile(path, log) && use(file), "work on the file");
    };
    const auto hash = [&] {
        withFile([](auto& file) {
            DataBuffer digest;
            return hashDataSource(file, digest, nullptr, HashId::sha256, nullptr, log);
        });
    };
    const auto sign = [&] {
        withFile(
            [&](auto& file) { return createPkcs7Signature(file, people, *store, signature, {}, options, {}, log); });
    };
    const auto check = [&] {
        withFile([&](auto& file) {
            Pkcs7 message;
            return message.loadPkcs7Der(signature, Pkcs7::signedDataType, store.get(), log) &&
                   message.verifyDetachedSignature(file, options, {}, log);
        });
    };
    // An untimed pass, so that the first timed one doesn't pay for bringing the file into the
    // system's cache.
    hash();
    double times[3] = {1e9, 1e9, 1e9};
    // Each round does all three, so that a slow spell of the machine touches them alike. Signing
    // comes before checking, which needs its signature.
    for (int run = 0; run < 5; ++run) {
        int i = 0;
        for (const auto& work :
             {std::function<void()>(hash), std::function<void()>(sign), std::function<void()>(check)}) {
            times[i] = std::min(times[i], seconds(work));
            ++i;
        }
    }
    std::printf("1 GB, detached         hashing %.2f s, signing %.3f times that, checking %.3f times\n", times[0],
                times[1] / times[0], times[2] / times[0]);
    // C++ doesn't fix which of the two peaks is taken first. Either order works, because the
    // rounds above have already filled the signature.
    std::printf("                       signing takes %.0f MB of memory, checking %.0f MB\n", peak(sign), peak(check));

    const DataBuffer content = [] {
        DataBuffer bytes;
        // This is 104,857,600 bytes. The peaks count in units of 1024 * 1024 too, so dividing them
        // by 100 gives the exact multiple: 210 MB is 2.10 times.
        bytes.appendCharN('x', 100 << 20);
        return bytes;
    }();
    DataBuffer message, opened, key;
    people[0]->getPrivateKeyDer(key, nullptr, log);
    const auto report = [](const char* what, double megabytes) {
        std::printf("100 MB, %-15s%.2f times their size in memory\n", what, megabytes / 100);
        std::fflush(stdout);
    };
    // The content is already in memory when the baseline is taken, so the figure covers only what
    // signing adds, the finished message included.
    report("signed", peak([&] {
               _qvMemoryDataSource in(content.bytes());
               mustHold(createPkcs7Signature(in, people, *store, message, {.detached = false}, options, {}, log),
                        "sign");
           }));
    report("checked", peak([&] {
               Pkcs7 loaded;
               mustHold(loaded.loadPkcs7Der(message, Pkcs7::signedDataType, store.get(), log) &&
                            loaded.verifyOpaqueSignature(opened, options, {}, log) && opened.equals(content),
                        "check");
           }));
    // Pages still held from the steps above would be part of the next baseline, and refilling them
    // wouldn't raise the peak, so enveloping would look cheaper than it is.
    opened.clearWithDeallocate();
    message.clearWithDeallocate();
    report("enveloped", peak([&] {
               _qvMemoryDataSource in(content.bytes());
               mustHold(createPkcs7Enveloped(in, people, message, {}, {}, log), "envelop");
           }));
    // Opens the message that the step before has left, with the private key exported above, and
    // compares the result with the content.
    report("opened", peak([&] {
               Pkcs7 loaded;
               mustHold(loaded.loadPkcs7Der(message, Pkcs7::envelopedDataType, nullptr, log) &&
                            loaded.unEnvelope2("", "", key, opened, log) && opened.equals(content),
                        "open");
           }));
    // Reached only if everything succeeded; mustHold ends the program earlier otherwise, and the
    // folder then stays for a look.
    mustHold(std::system(("rm -r " + folder).c_str()) == 0, "tidying up");
}
