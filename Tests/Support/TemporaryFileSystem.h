#pragma once

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Files/LocalFileSystem.h"
#include "Runtime/Files/VirtualFileSystem.h"
#include "Tests/Support/TemporaryFolder.h"

/// The engine's file system for a test that needs little else of the engine. Its current directory is a folder of the
/// test's own.
///
///     struct FileTest : testing::Test, TemporaryFileSystem {};
class TemporaryFileSystem
{
protected:
    TemporaryFileSystem()
    {
        SetFileSystem(&m_FileSystem);
        m_FileSystem.SetCurrentDirectory(m_Folder);
    }
    ~TemporaryFileSystem() { SetFileSystem(nullptr); }

private:
    const TemporaryFolder m_TemporaryFolder;

protected:
    VirtualFileSystem m_FileSystem{NewWithLabel<LocalFileSystem>(kMemFile)};
    const core::string m_Folder{m_TemporaryFolder.GetPath().c_str()}; ///< its path
};
