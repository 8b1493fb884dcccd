#pragma once

#include <atomic>

namespace Scripting
{

/// Returns the path to open for the name of a plug-in. After a null, the name itself is opened.
using FindPlugin = const char* (*)(const char* name);
void SetFindPlugin(FindPlugin findPlugin);

/// Throws a System.MissingMethodException if there is no such library, or no such function in it.
void* FindExternalFunction(const char* library, const char* function);

/// A function of a native library that the game brings along as a plug-in. It is looked for at the first call.
///
///     static ExternalCall<int32_t(int32_t)> s_Strike("Bells", "StrikeBell");
///     s_Strike(12);
template <class F>
class ExternalCall;

template <class R, class... A>
class ExternalCall<R(A...)>
{
public:
    constexpr ExternalCall(const char* library, const char* function) : m_Library(library), m_Name(function) {}

    R operator()(A... arguments)
    {
        void* function = m_Function.load(std::memory_order_relaxed);
        if (!function) [[unlikely]]
            m_Function.store(function = FindExternalFunction(m_Library, m_Name), std::memory_order_relaxed);
        return reinterpret_cast<R (*)(A...)>(function)(arguments...);
    }

private:
    const char* m_Library;
    const char* m_Name;
    std::atomic<void*> m_Function = nullptr;
};

} // namespace Scripting
