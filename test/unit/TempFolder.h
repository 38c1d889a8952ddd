#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <string>

#include "core/LogBase.h"

// A test with an empty directory of its own.
class TempFolder : public testing::Test {
protected:
    void SetUp() override {
        char name[] = "/tmp/quarvel-test-XXXXXX";
        folder = std::string(mkdtemp(name)) + '/';
    }
    void TearDown() override { std::filesystem::remove_all(folder); }

    void write(const std::string& name, std::string_view content) { std::ofstream(folder + name) << content; }
    std::string read(const std::string& name) {
        std::ifstream file(folder + name);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    std::string folder;
    quarvel::LogNull log;
};
