/*
 * Makes the managed exception objects that bindings raise toward scripts. The factories with a
 * format write the message into a stack buffer, report it if a compiled job is running, and then
 * have the runtime create the object. Creating does not raise: the caller gets the object back and
 * passes it to scripting_raise_exception once its own cleanup is done.
 */
#include "Runtime/Mono/ScriptingException.h"

#include "Runtime/Core/Format.h"
#include "Runtime/Jobs/ScriptJobs/ScriptJobs.h"
#include "Runtime/Mono/Scripting.h"

#include <cstdarg>

namespace
{
// One byte is for the terminator. The buffers lie on the stack, so a factory call needs over 5 KB
// of it.
constexpr size_t kMessageSize = 5120;

/// Code of the job compiler cannot be unwound: there an exception ends the process.
void EndCompiledJob(const char* nameSpace, const char* className, const char* message)
{
    // Outside a compiled job this does nothing, and the caller goes on to create the exception.
    // The message must not be null, as its first character is read to replace an empty one.
    if (IsExecutingCompiledJob())
        ReportKrallJobException(core::Format("%s::%s", nameSpace, className).c_str(),
                                *message ? message : "Exception message is missing");
}

ScriptingExceptionPtr CreateCorlibException(const char* className, const char* message)
{
    // The report has to come first: in a compiled job, the managed exception could not be raised
    // anyway.
    EndCompiledJob("System", className, message);
    return trenox_exception_from_name_msg(scripting_get_corlib(), "System", className, message);
}

ScriptingImagePtr GetCoreModuleImage()
{
    // Opened by name rather than taken from the common classes, so it does not depend on the class
    // caches being filled. If the assembly cannot be opened, the core library's image takes its
    // place.
    const TrenoxAssembly* assembly = trenox_domain_assembly_open(scripting_domain_get(), "QuarnEngine.CoreModule.dll");
    return assembly ? trenox_assembly_get_image(assembly) : scripting_get_corlib();
}
} // namespace

void scripting_raise_exception(ScriptingExceptionPtr exception)
{
    trenox_raise_exception(exception);
    // The runtime call does not come back. This tells the compiler so, as the noreturn declaration
    // demands.
    __builtin_unreachable();
}

ScriptingExceptionPtr CreateArgumentNullException(const char* parameterName)
{
    // The parameter name stands in for the message in the job report.
    EndCompiledJob("System", "NullArgumentException", parameterName);
    return trenox_get_exception_argument_null(parameterName);
}

ScriptingExceptionPtr CreateNullReferenceException()
{
    return CreateCorlibException("NullReferenceException", "");
}

// The class name serves both the job report and the lookup in the System namespace, so it has to
// be the plain name of a core library class.
#define ENGINE_DEFINE_EXCEPTION_FACTORY(function, className)                                                           \
    ScriptingExceptionPtr function(const char* format, ...)                                                            \
    {                                                                                                                  \
        char message[kMessageSize];                                                                                    \
        va_list arguments;                                                                                             \
        va_start(arguments, format);                                                                                   \
        core::VFormatBuffer(message, sizeof(message), format, arguments);                                              \
        va_end(arguments);                                                                                             \
        return CreateCorlibException(className, message);                                                              \
    }
ENGINE_DEFINE_EXCEPTION_FACTORY(CreateArgumentException, "ArgumentException")
ENGINE_DEFINE_EXCEPTION_FACTORY(CreateNullReferenceExceptionFormat, "NullReferenceException")
ENGINE_DEFINE_EXCEPTION_FACTORY(CreateInvalidOperationException, "InvalidOperationException")
ENGINE_DEFINE_EXCEPTION_FACTORY(CreateIndexOutOfRangeException, "IndexOutOfRangeException")
ENGINE_DEFINE_EXCEPTION_FACTORY(CreateNotSupportedException, "NotSupportedException")

bool StoreNullReferenceException(const void* object, ScriptingExceptionPtr& exception, const char* format, ...)
{
    // Leaves the exception untouched, so one stored earlier survives, and formats nothing for an
    // object that is there.
    if (object)
        return false;
    char message[kMessageSize];
    va_list arguments;
    va_start(arguments, format);
    core::VFormatBuffer(message, sizeof(message), format, arguments);
    va_end(arguments);
    exception = CreateCorlibException("NullReferenceException", message);
    return true;
}

ScriptingExceptionPtr CreateQuarnException(const char* format, ...)
{
    char message[kMessageSize];
    va_list arguments;
    va_start(arguments, format);
    core::VFormatBuffer(message, sizeof(message), format, arguments);
    va_end(arguments);
    // Not by way of CreateCorlibException, since this class has another namespace and image; the
    // report therefore has to be made here, again before the object.
    EndCompiledJob("QuarnEngine", "QuarnException", message);
    return trenox_exception_from_name_msg(GetCoreModuleImage(), "QuarnEngine", "QuarnException", message);
}
