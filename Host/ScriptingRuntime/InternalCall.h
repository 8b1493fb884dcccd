#pragma once

#include "Host/ScriptingRuntime/EngineVisit.h"
#include "Host/ScriptingRuntime/TrenoxApi.h"

#include <atomic>
#include <string_view>

namespace Scripting
{

void AddInternalCall(std::string_view name, TrenoxInternalCall function);

/// Returns null if nobody has added the call.
TrenoxInternalCall FindInternalCall(std::string_view name);

/// Throws a System.MissingMethodException if nobody has added the call.
TrenoxInternalCall GetInternalCall(const char* name);

/// A function of the player, called by its name. The receiver of an instance method comes first; structs travel by
/// pointer in the calls whose names end in "_Injected".
///
///     static InternalCall<void(Transform*, const Vector3*)> s_Move("QuarnEngine.Transform::set_position_Injected");
///     s_Move(transform, &position);
template <class F>
class InternalCall;

template <class R, class... A>
class InternalCall<R(A...)>
{
public:
    constexpr explicit InternalCall(const char* name) : m_Name(name) {}

    R operator()(A... arguments)
    {
        TrenoxInternalCall function = m_Function.load(std::memory_order_relaxed);
        if (!function) [[unlikely]]
            m_Function.store(function = GetInternalCall(m_Name), std::memory_order_relaxed);
        const auto call = reinterpret_cast<R (*)(A...)>(function);
        return EngineVisit::IsNeeded() ? Visit(call, arguments...) : call(arguments...);
    }

private:
    /// This is a function of its own, so that games without threads of their own don't pay for it.
    [[gnu::noinline]] static R Visit(R (*call)(A...), A... arguments)
    {
        const EngineVisit visit;
        return visit.IsWelcome() ? call(arguments...) : R();
    }

    const char* m_Name;
    std::atomic<TrenoxInternalCall> m_Function = nullptr;
};

} // namespace Scripting
