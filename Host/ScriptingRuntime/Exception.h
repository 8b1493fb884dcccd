#pragma once

#include "Host/ScriptingRuntime/Object.h"

namespace System
{

/// The base of everything that scripts throw: `Throw<InvalidOperationException>("the door is locked")`.
struct Exception : Object
{
    Exception() {}
    explicit Exception(std::string_view text) : message(String::New(text)) {}

    /// Returns "Namespace.Class: message".
    String* ToString() override;

    String* message = nullptr;
    String* stackTrace = nullptr; ///< the script calls that were running when it was thrown, a line each
};

// clang-format off
struct ArgumentException : Exception { using Exception::Exception; };
struct InvalidOperationException : Exception { using Exception::Exception; };
struct NotSupportedException : Exception { using Exception::Exception; };
struct NullReferenceException : Exception { using Exception::Exception; };
struct IndexOutOfRangeException : Exception { using Exception::Exception; };
struct DivideByZeroException : Exception { using Exception::Exception; };
struct MissingMethodException : Exception { using Exception::Exception; };
struct OutOfMemoryException : Exception { using Exception::Exception; };
// clang-format on

struct ArgumentNullException : ArgumentException
{
    ArgumentNullException() {}
    explicit ArgumentNullException(std::string_view parameter);

    String* parameterName = nullptr;
};

} // namespace System

namespace Scripting
{

/// An exception under way, whether a script or the player threw it:
///
///     try
///     {
///         door->Open();
///     }
///     catch (const Thrown& thrown)
///     {
///         if (!thrown.As<InvalidOperationException>())
///             throw;
///     }
///
/// It keeps the exception object alive, wherever a C++ exception may lie.
class Thrown
{
public:
    explicit Thrown(System::Exception* exception);
    Thrown(const Thrown& other) : Thrown(other.Get()) {}
    Thrown& operator=(const Thrown&) = delete;
    ~Thrown();

    System::Exception* Get() const;
    System::Exception* operator->() const { return Get(); }

    template <class E>
    E* As() const
    {
        return Scripting::As<E>(Get());
    }

private:
    uint32_t m_Handle;
};

/// Throws the exception. It gets a stack trace, unless it has one from an earlier throw.
[[noreturn]] void Throw(System::Exception* exception);

template <class E>
[[noreturn]] void Throw(std::string_view message)
{
    Throw(New<E>(message));
}

/// Returns the exception that is being handled, made into a System.Exception if it was none. Call it in a catch block.
System::Exception* CurrentException();

} // namespace Scripting
