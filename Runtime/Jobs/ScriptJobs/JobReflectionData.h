#pragma once

#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Jobs/ScriptJobs/JobStructLayout.h"
#include "Runtime/Mono/ScriptingGCHandle.h"

#include <atomic>

/// The engine's description of a type of script jobs: how to run it, and what to do to its struct before and after.
/// Scripts ask for it once for each type and pass it along whenever they schedule one.
///
/// It lives until the scripts go. Its fields are analysed in the background: call EnsureReady before reading them.
class JobReflectionData
{
public:
    static constexpr int kEntryPointCount = 3;

    /// A function of the job type, for one kind of call.
    struct EntryPoint
    {
        ScriptingGCHandle delegate; ///< empty when the type has no such function
        ScriptingMethodPtr invoke = nullptr;
        std::atomic<void*> compiled{nullptr}; ///< the same function in machine code; null when there is none
    };

    /// Any thread that runs scripts may call it. The struct that is run may wrap the one that the user wrote. Null,
    /// with an error in the log, while the scripts go.
    static JobReflectionData* Create(ScriptingClassPtr wrapperJobClass, ScriptingClassPtr userJobClass,
                                     const ScriptingObjectPtr (&delegates)[kEntryPointCount]);

    /// Waits for the analysis, and makes sure that compiled functions are looked for.
    void EnsureReady();

    const JobStructLayout& GetLayout() const { return m_Layout; }
    const EntryPoint& GetEntryPoint(int index) const { return m_EntryPoints[index]; }
    ScriptingClassPtr GetUserJobClass() const { return m_UserJobClass; }
    uint64_t GetKey() const { return m_Key; } ///< what compiled functions are asked for by
    uint32_t GetExecutionMode() const { return m_ExecutionMode; }

    /// Waits for all jobs, then deletes every record.
    static void ReleaseAll();

    /// Called by the compiler. The key is that of a record plus the index of an entry point.
    static void OnCompiledEntryPointReady(uint64_t key, uint32_t status, void* function);

private:
    template <class T, class... Arguments>
    friend T* NewWithLabel(MemLabelId label, Arguments&&... arguments);
    template <class T>
    friend void DeleteWithLabel(T* object, MemLabelId label);

    JobReflectionData() = default;
    ~JobReflectionData();

    static JobReflectionData* FindByKey(uint64_t key);
    static void AnalyseJob(void* data);
    static void RequestCompiledEntryPointsTask(void* key);
    void RequestCompiledEntryPoints();

    EntryPoint m_EntryPoints[kEntryPointCount];
    uint64_t m_Key = 0; // a multiple of kEntryPointCount; the keys behind it are its entry points'
    std::atomic<bool> m_HasRequestedCompiled{false};
    uint32_t m_ExecutionMode = 0; // installed while compiled functions run
    ScriptingClassPtr m_WrapperJobClass = nullptr;
    ScriptingClassPtr m_UserJobClass = nullptr;
    JobFence m_Analysis;
    JobStructLayout m_Layout;
};
