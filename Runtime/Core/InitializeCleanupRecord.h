#pragma once

#include <cstdint>

template <class T>
class dynamic_array;

/// Runs functions of a source file when the engine starts and stops. Static constructors run before there is a log, a
/// file system or a memory manager, so they only register such a record:
///
///     static InitializeCleanupRecord s_Record(&CreateTable, &DestroyTable);
///
/// Records run in ascending order at the start and descending at the end; equal orders run as they lie in memory. Main
/// thread only.
class InitializeCleanupRecord
{
public:
    using Function = void (*)(void* userData);

    /// Either function may be null.
    InitializeCleanupRecord(Function initialize, Function cleanup, int32_t order = 0, void* userData = nullptr);
    InitializeCleanupRecord(const InitializeCleanupRecord&) = delete;
    ~InitializeCleanupRecord();

    /// Runs what has not run yet; a second call does nothing.
    static void InitializeAll();
    static void CleanupAll();

    /// Called by an owner that has created its things earlier, on first use: the start skips them, and the end cleans
    /// them up.
    void MarkInitialized() { m_Initialized = true; }

private:
    static dynamic_array<InitializeCleanupRecord*> CollectInOrder();

    int32_t m_Order;
    void* m_UserData;
    Function m_Initialize;
    Function m_Cleanup;
    bool m_Initialized = false;
    InitializeCleanupRecord* m_Next; // registered before this one
    InitializeCleanupRecord* m_Previous = nullptr;
};
