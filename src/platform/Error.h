#pragma once

#include <cstdint>
#include <string>

namespace quarvel::platform {

// The numbers by which callers know why a call to the system failed.
enum ErrorCode : uint32_t {
    noError = 0,
    fileNotFound = 2,
    pathNotFound = 3,
    tooManyOpenFiles = 4,
    accessDenied = 5,
    invalidHandle = 6,
    notEnoughMemory = 8,
    notSameDevice = 17,
    deviceNotReady = 21,
    generalFailure = 31,
    sharingViolation = 32,
    notSupported = 50,
    fileExists = 80,
    invalidParameter = 87,
    diskFull = 112,
    directoryNotEmpty = 145,
    alreadyExists = 183,
    nameTooLong = 206,
    fileTooLarge = 223,
    ioError = 1117,
    tooManyLinks = 1921,
};

// Why this thread's last failed call failed.
uint32_t lastError();
void setLastError(uint32_t code);

// The system's words for it.
std::string errorText(uint32_t code);

}  // namespace quarvel::platform
