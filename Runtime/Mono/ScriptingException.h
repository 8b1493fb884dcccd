#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/Mono/ScriptingTypes.h"

// Exceptions that bindings raise toward scripts. The engine throws none of its own.
//
// A binding that fails makes the exception, lets its own things go, and raises it last:
//
//     ScriptingExceptionPtr exception = nullptr;
//     {
//         core::string name = ...;
//         if (name.empty())
//             exception = CreateArgumentException("The name is empty.");
//     }
//     if (exception)
//         scripting_raise_exception(exception);

using ScriptingExceptionPtr = ScriptingObjectPtr;

/// Unwinds to the nearest script that handles it, or to the engine's call into scripts.
[[noreturn]] void scripting_raise_exception(ScriptingExceptionPtr exception);

ScriptingExceptionPtr CreateArgumentNullException(const char* parameterName);
ScriptingExceptionPtr CreateNullReferenceException(); ///< a wrapper whose native object is gone

// Messages are cut after 5119 bytes.
ScriptingExceptionPtr CreateArgumentException(const char* format, ...) __attribute__((format(printf, 1, 2)));
ScriptingExceptionPtr CreateNullReferenceExceptionFormat(const char* format, ...) __attribute__((format(printf, 1, 2)));
ScriptingExceptionPtr CreateInvalidOperationException(const char* format, ...) __attribute__((format(printf, 1, 2)));
ScriptingExceptionPtr CreateIndexOutOfRangeException(const char* format, ...) __attribute__((format(printf, 1, 2)));
ScriptingExceptionPtr CreateNotSupportedException(const char* format, ...) __attribute__((format(printf, 1, 2)));
ScriptingExceptionPtr CreateQuarnException(const char* format, ...) __attribute__((format(printf, 1, 2)));

/// Call it when an element of a list is missing: it makes a NullReferenceException when the object is null, and returns
/// whether it was.
bool StoreNullReferenceException(const void* object, ScriptingExceptionPtr& exception, const char* format, ...)
    __attribute__((format(printf, 3, 4)));

/// Puts an exception that nobody handled into the log, with the object that it is about.
void LogScriptingException(ScriptingExceptionPtr exception, int32_t contextInstanceID, core::string_ref prefix = "");
