/*
 * Loads the tests' script library, takes the address of each function that TRENOX_API lists, and
 * wraps the calls that tests make most. Get must come first, since the helpers go through the
 * pointers it fills. New, Invoke and Describe join several of the library's calls into one and
 * report an unexpected exception as a failure of the running test.
 */
#include "Host/ScriptingRuntime/Tests/ScriptLibrary.h"

#include "TestFolders.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

const ScriptLibrary& ScriptLibrary::Get()
{
    // A static variable of a function is initialized once, even if several threads arrive
    // together, so the library is started a single time.
    static const ScriptLibrary s_Library = []
    {
        ScriptLibrary library;
        void* handle = dlopen(TEST_BUILD_FOLDER "/TestScripts/GameAssembly.dylib", RTLD_NOW);
        EXPECT_TRUE(handle) << dlerror();
#define LOAD(result, name, parameters)                                                                                 \
    library.name = reinterpret_cast<result(*) parameters>(dlsym(handle, #name));                                       \
    EXPECT_TRUE(library.name) << #name;
        TRENOX_API(LOAD)
#undef LOAD
        EXPECT_EQ(1, library.trenox_init("Tests"));
        return library;
    }();
    return s_Library;
}

TrenoxClass* ScriptLibrary::FindClass(const char* assembly, const char* nameSpace, const char* name) const
{
    const TrenoxAssembly* opened = trenox_domain_assembly_open(trenox_domain_get(), assembly);
    return trenox_class_from_name(trenox_assembly_get_image(opened), nameSpace, name);
}

TrenoxObject* ScriptLibrary::New(const char* gameClass) const
{
    TrenoxObject* exception = nullptr;
    TrenoxObject* object = trenox_object_new(FindGameClass(gameClass));
    trenox_runtime_object_init_exception(object, &exception);
    EXPECT_FALSE(exception);
    return object;
}

TrenoxObject* ScriptLibrary::Invoke(TrenoxClass* klass, void* receiver, const char* name, void** arguments,
                                    TrenoxObject** exception) const
{
    // With -1, the method is found whatever its number of parameters.
    const TrenoxMethod* method = trenox_class_get_method_from_name(klass, name, -1);
    if (!method)
    {
        ADD_FAILURE() << "no method " << name;
        return nullptr;
    }
    TrenoxObject* thrown = nullptr;
    // If the caller takes the exception, thrown stays null and the check below passes.
    TrenoxObject* result = trenox_runtime_invoke(method, receiver, arguments, exception ? exception : &thrown);
    EXPECT_FALSE(thrown) << name;
    return result;
}

std::u16string ScriptLibrary::Text(TrenoxObject* object) const
{
    auto* string = reinterpret_cast<TrenoxString*>(object);
    return string ? std::u16string(trenox_string_chars(string), trenox_string_length(string)) : u"null";
}

std::u16string ScriptLibrary::Describe(TrenoxObject* exception) const
{
    TrenoxObject *message = nullptr, *stackTrace = nullptr;
    // An object is passed as its pointer, and a string for the method to fill in as the address of
    // one.
    void* arguments[] = {exception, &message, &stackTrace};
    TrenoxClass* utility = FindClass("QuarnEngine.CoreModule.dll", "QuarnEngine", "StackTraceUtility");
    Invoke(utility, nullptr, "ExtractStringFromExceptionInternal", arguments, nullptr);
    return Text(message) + u"\n" + Text(stackTrace);
}
