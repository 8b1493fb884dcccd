#pragma once

#include "GameData/DataFolder.h"
#include "Tests/Support/TemporaryFolder.h"

#include <map>
#include <string>

/// The whole engine, as a player without a window has it, inside the test. One at a time.
class RunningGame
{
public:
    /// `files` take the place of those in the data folder.
    explicit RunningGame(const GameData::DataFolder& data, const std::map<std::string, std::string>& files = {});
    ~RunningGame();
    RunningGame(const RunningGame&) = delete;

    static void RunFrames(int count = 1);

    /// Writes the file into the data folder.
    void Write(const std::string& file, const std::string& bytes) const;

private:
    TemporaryFolder m_Folder;
    std::string m_Contents;
};
