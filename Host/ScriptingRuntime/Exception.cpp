/*
 * Turns exceptions of scripts into C++ exceptions and back. Throw() adds a stack trace and throws
 * a Thrown, which holds the object by a collector handle while the C++ exception is under way.
 * CurrentException() gives that object back in a catch block, or makes a new one for a C++
 * exception that came from elsewhere.
 */
#include "Host/ScriptingRuntime/Exception.h"

#include "Host/ScriptingRuntime/Collector.h"
#include "Host/ScriptingRuntime/SourcePlace.h"
#include "Host/ScriptingRuntime/Thread.h"

#include <cxxabi.h>
#include <exception>

namespace System
{

String* Exception::ToString()
{
    std::string text = GetClass()->FullName();
    if (message)
        text += ": " + message->Utf8();
    return String::New(text);
}

ArgumentNullException::ArgumentNullException(std::string_view parameter)
    : ArgumentException("Value cannot be null.\nParameter name: " + std::string(parameter))
    , parameterName(String::New(parameter))
{
}

} // namespace System

namespace Scripting
{

Thrown::Thrown(System::Exception* exception) : m_Handle(Collector::NewHandle(exception)) {}

Thrown::~Thrown()
{
    Collector::FreeHandle(m_Handle);
}

System::Exception* Thrown::Get() const
{
    return static_cast<System::Exception*>(Collector::GetTarget(m_Handle));
}

/// The game's innermost call says where it has come to: "Game.Lamp:Start () (at Game/Lamp.cpp:12)".
static std::string GetStackTraceWithPlace()
{
    std::string trace = GetStackTrace();
    size_t call = 0;
    // Calls of the engine's own classes are skipped, a line at a time, to reach the game's
    // innermost one. If there is none, call ends at trace.size() and no place is added.
    while (trace.compare(call, 12, "QuarnEngine.") == 0)
        call = trace.find('\n', call) + 1;
    const std::string place = FindSourcePlace();
    if (call < trace.size() && !place.empty())
        trace.insert(trace.find('\n', call), " (at " + place + ")");
    return trace;
}

void Throw(System::Exception* exception)
{
    if (!exception)
        Throw<System::NullReferenceException>("The exception to throw is null.");
    // An exception that is thrown again keeps its first trace, which tells where it came from.
    if (!exception->stackTrace)
        exception->stackTrace = System::String::New(GetStackTraceWithPlace());
    throw Thrown(exception);
}

System::Exception* CurrentException()
{
    try
    {
        // Throwing again sorts it by type. std::bad_alloc must stand before its base
        // std::exception, and the forced unwind before the catch-all, which would swallow it.
        throw;
    }
    catch (const Thrown& thrown)
    {
        return thrown.Get();
    }
    catch (const std::bad_alloc&)
    {
        return New<System::OutOfMemoryException>("Insufficient memory to continue the execution of the program.");
    }
    catch (const std::exception& exception)
    {
        auto* made = New<System::Exception>(exception.what());
        made->stackTrace = System::String::New(GetStackTrace());
        return made;
    }
    catch (abi::__forced_unwind&) // a cancelled thread must end
    {
        throw;
    }
    catch (...)
    {
        return New<System::Exception>("A C++ exception of an unknown type was thrown.");
    }
}

} // namespace Scripting
