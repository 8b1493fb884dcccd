#pragma once

#include "Runtime/Files/FileWrapper.h"

/// Keeps the files open that were read last. Its owner locks it.
class AsyncReadFileCache
{
public:
    /// Returns null when there is no such file to read, which is logged, and for the empty path. With `asItIsNow`, a
    /// file that has been replaced is opened again. Without it, whoever reads a file step by step goes on with the open
    /// one.
    FileWrapper* GetOrOpen(core::string_ref path, bool asItIsNow = false);

    void CloseFile(core::string_ref path);
    void CloseAll();

private:
    struct Slot
    {
        FileWrapper file;
        core::string path{kMemFile}; // empty: the slot is free
        uint32_t lastUse = 0;

        void Close();
    };

    Slot m_Slots[10];
    uint32_t m_UseCount = 0;
};
