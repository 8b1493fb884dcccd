/*
 * Drives the script runtime through its exported functions, as a player would, with small script
 * classes such as Counter and Tally as its subjects. The tests share the one library of
 * ScriptLibrary::Get, so static counters and fields that one test changes are seen by the next;
 * tests that count therefore start from the present number. Some checks read memory directly and
 * rely on its layout: an object has a header of 16 bytes before its fields, and an array has 32
 * bytes before its elements.
 */
#include "Host/ScriptingRuntime/Tests/ScriptLibrary.h"
#include "Runtime/Mono/CoreScriptingClasses.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstring>
#include <random>
#include <thread>
#include <vector>

namespace
{

// Has the layout of the script struct Game.Range, 8 bytes in all. Fields and boxed values are read
// through it as they stand in memory, so the two must change together.
struct Range
{
    int32_t first, last;
};

const char* const kCoreModule = "QuarnEngine.CoreModule.dll";

// Offsets count from the start of the object, header included, so the field's address is a plain
// sum. Nothing checks T against the declared type, and the field must exist. The reference is good
// as long as the object lives.
template <class T>
T& FieldOf(const ScriptLibrary& library, TrenoxObject* object, const char* name)
{
    TrenoxField* field = library.trenox_class_get_field_from_name(library.trenox_object_get_class(object), name);
    return *reinterpret_cast<T*>(reinterpret_cast<char*>(object) + library.trenox_field_get_offset(field));
}

/// Runs one step of an enumerator as the player does for a coroutine.
bool MoveNext(const ScriptLibrary& library, TrenoxObject* enumerator, TrenoxObject** exception = nullptr)
{
    bool hasMore = false;
    // The parameter is itself a pointer, and a value is passed by its address: hence the address
    // of the address. If the step throws before it writes there, hasMore stays false.
    void* address = &hasMore;
    void* arguments[] = {enumerator, &address};
    library.Invoke(library.FindClass(kCoreModule, "QuarnEngine", "SetupCoroutine"), nullptr, "InvokeMoveNext",
                   arguments, exception);
    return hasMore;
}

// Finds the implementation of the interface's method in the object's own class, then calls that
// with the object as receiver. The result is null if the coroutine's last step gave null.
TrenoxObject* GetCurrent(const ScriptLibrary& library, TrenoxObject* enumerator)
{
    TrenoxClass* interface = library.FindClass("mscorlib.dll", "System.Collections", "IEnumerator");
    const TrenoxMethod* current = library.trenox_object_get_virtual_method(
        enumerator, library.trenox_class_get_method_from_name(interface, "get_Current", 0));
    return library.trenox_runtime_invoke(current, enumerator, nullptr, nullptr);
}

int32_t CallCounter(const ScriptLibrary& library, const char* name)
{
    return library.Unbox<int32_t>(library.Invoke(library.FindGameClass("Counter"), nullptr, name, nullptr, nullptr));
}

/// Overwrites what earlier calls left on the stack, where the collector would take it for references.
__attribute__((noinline)) void ClearStack()
{
    // The frame of this call lies where those of earlier calls lay, which is why it must not be
    // inlined. It covers 16 KiB; what lies deeper stays.
    volatile char space[16384];
    memset(const_cast<char*>(space), 0, sizeof(space));
}

} // namespace

TEST(ScriptingRuntime, LaysOutWhatThePlayerReadsItself)
{
    const ScriptLibrary& library = ScriptLibrary::Get();
    TrenoxClass* counterClass = library.FindGameClass("Counter");
    TrenoxObject* counter = library.trenox_object_new(counterClass);
    void* native = &counter;
    // Two pointers into the object, at byte 16, is the first place behind the header, where the
    // native object's address belongs. The constructor must leave it as it is.
    void** pointer = reinterpret_cast<void**>(counter) + 2;
    *pointer = native; // before the constructor, as the player does
    TrenoxObject* exception = nullptr;
    library.trenox_runtime_object_init_exception(counter, &exception);
    EXPECT_FALSE(exception);
    EXPECT_EQ(native, *pointer);
    EXPECT_EQ(counterClass, library.trenox_object_get_class(counter));

    EXPECT_EQ(1, FieldOf<int32_t>(library, counter, "count"));
    EXPECT_EQ(0, FieldOf<float>(library, counter, "unset"));
    EXPECT_EQ(u"zähler", library.Text(FieldOf<TrenoxObject*>(library, counter, "label")));
    EXPECT_EQ(8, FieldOf<Range>(library, counter, "range").last);

    TrenoxField* last = library.trenox_class_get_field_from_name(library.FindGameClass("Range"), "last");
    // Offset 20 is the header's 16 bytes plus the 4 of first: even for a struct, offsets are those
    // of its boxed form. It is read from the fourth word of the field's description, without a
    // call. The size below is 24, the header and two numbers of 4 bytes.
    EXPECT_EQ(20u, reinterpret_cast<size_t*>(last)[3]);
    EXPECT_EQ(24, library.trenox_class_instance_size(library.FindGameClass("Range")));

    // The list's own fields: items, size, version.
    auto* list = FieldOf<char*>(library, counter, "others");
    TrenoxClass* listClass = library.trenox_object_get_class(reinterpret_cast<TrenoxObject*>(list));
    std::string fields;
    void* iterator = nullptr;
    // The iterator starts as null and keeps the place between calls; a null field ends the list.
    // Each entry is offset:kind, where 29 is an array and 8 a 32-bit integer, so 16:29 is the
    // items.
    while (TrenoxField* field = library.trenox_class_get_fields(listClass, &iterator))
    {
        fields += std::to_string(library.trenox_field_get_offset(field)) + ":" +
                  std::to_string(library.trenox_type_get_type(library.trenox_field_get_type(field))) + " ";
    }
    EXPECT_EQ("16:29 24:8 28:8 ", fields);
    EXPECT_EQ(library.trenox_get_corlib(), library.trenox_class_get_image(listClass));
    EXPECT_STREQ("List`1", library.trenox_class_get_name(listClass));

    TrenoxArray* ranges = library.trenox_array_new(library.FindGameClass("Range"), 5);
    EXPECT_EQ(5u, library.trenox_array_length(ranges));
    TrenoxClass* rangesClass = library.trenox_object_get_class(reinterpret_cast<TrenoxObject*>(ranges));
    EXPECT_EQ(8, library.trenox_array_element_size(rangesClass));
    TrenoxField* rangesField = library.trenox_class_get_field_from_name(counterClass, "ranges");
    EXPECT_EQ(rangesClass, library.trenox_class_from_type(library.trenox_field_get_type(rangesField)));
    // Elements begin at byte 32, and five of 8 bytes end at 72. A new array must be all zeros.
    EXPECT_TRUE(std::all_of(reinterpret_cast<char*>(ranges) + 32, reinterpret_cast<char*>(ranges) + 72,
                            [](char c) { return c == 0; }));

    int userDataOffset = library.trenox_class_get_userdata_offset();
    library.trenox_class_set_userdata(counterClass, native);
    EXPECT_EQ(native, *reinterpret_cast<void**>(reinterpret_cast<char*>(counterClass) + userDataOffset));
}

TEST(ScriptingRuntime, DescribesClasses)
{
    const ScriptLibrary& library = ScriptLibrary::Get();
    TrenoxClass* counter = library.FindGameClass("Counter");
    TrenoxClass* loud = library.FindGameClass("LoudCounter");
    TrenoxClass* behaviour = library.FindClass(kCoreModule, "QuarnEngine", "MonoBehaviour");
    TrenoxClass* tally = library.FindGameClass("Tally");
    TrenoxClass* receiver = library.FindClass(kCoreModule, "QuarnEngine", "ISerializationCallbackReceiver");
    EXPECT_TRUE(library.trenox_class_has_parent(loud, behaviour));
    EXPECT_TRUE(library.trenox_class_has_parent(loud, loud));
    EXPECT_FALSE(library.trenox_class_has_parent(counter, loud));
    EXPECT_TRUE(library.trenox_class_is_subclass_of(tally, receiver, true));
    EXPECT_FALSE(library.trenox_class_is_subclass_of(tally, receiver, false));

    // Only one of the interface's two methods is implemented.
    TrenoxObject* object = library.New("Tally");
    auto implementation = [&](const char* name)
    {
        return library.trenox_object_get_virtual_method(object,
                                                        library.trenox_class_get_method_from_name(receiver, name, 0));
    };
    EXPECT_TRUE(implementation("OnBeforeSerialize"));
    EXPECT_FALSE(implementation("OnAfterDeserialize"));

    TrenoxClass* order = library.FindClass(kCoreModule, "QuarnEngine", "DefaultExecutionOrder");
    TrenoxAttributes* attributes = library.trenox_custom_attrs_from_class(counter);
    ASSERT_TRUE(library.trenox_custom_attrs_has_attr(attributes, order));
    TrenoxObject* exception = nullptr;
    // Counter carries two attributes. Each is made as an object with its values in it: an order of
    // -5, and the required class Transform as a Type object, which is turned back into a class
    // below.
    EXPECT_EQ(2u, library.trenox_array_length(library.trenox_custom_attrs_construct(attributes, &exception)));
    EXPECT_EQ(-5, FieldOf<int32_t>(library, library.trenox_custom_attrs_get_attr(attributes, order), "m_Order"));
    TrenoxClass* require = library.FindClass(kCoreModule, "QuarnEngine", "RequireComponent");
    TrenoxObject* type =
        FieldOf<TrenoxObject*>(library, library.trenox_custom_attrs_get_attr(attributes, require), "m_Type0");
    EXPECT_STREQ("Transform", library.trenox_class_get_name(library.trenox_class_from_system_type(type)));
    TrenoxField* secret = library.trenox_class_get_field_from_name(counter, "secret");
    EXPECT_TRUE(
        library.trenox_field_has_attribute(secret, library.FindClass(kCoreModule, "QuarnEngine", "SerializeField")));
    EXPECT_FALSE(library.trenox_custom_attrs_from_class(loud));

    const TrenoxMethod* widen = library.trenox_class_get_method_from_name(counter, "Widen", 3);
    std::string signature;
    // An index behind the last parameter gives null, which ends the loop.
    for (uint32_t i = 0; const TrenoxType* parameter = library.trenox_method_get_param(widen, i); ++i)
    {
        char* name = library.trenox_type_get_name(parameter);
        signature += std::string(name) + " ";
        library.trenox_free(name);
    }
    EXPECT_EQ("Game.Range System.Boolean& System.String& ", signature);
}

TEST(ScriptingRuntime, KnowsWhatThePlayerLooksUp)
{
    const ScriptLibrary& library = ScriptLibrary::Get();
    struct
    {
        const char *nameSpace, *name, *method;
        int parameterCount;
    } cases[] = {
        {"QuarnEngine", "SetupCoroutine", "InvokeMoveNext", 2},
        {"QuarnEngine", "Application", "InvokeFocusChanged", 1},
        {"QuarnEngine", "Application", "Internal_ApplicationWantsToQuit", 0},
        {"QuarnEngine", "MonoBehaviour", "RaiseCancellation", 0},
        {"QuarnEngine", "AsyncOperation", "InvokeCompletionEvent", 0},
        {"QuarnEngine", "RectTransform", "SendReapplyDrivenProperties", 1},
        {"QuarnEngine.Rendering", "OnDemandRendering", "GetRenderFrameInterval", 1},
        {"QuarnEngine.SceneManagement", "SceneManager", "Internal_ActiveSceneChanged", 2},
        {"QuarnEngine.Playables", "IPlayableBehaviour", "ProcessFrame", 3},
        {"QuarnEngine", "ExposedReference`1", nullptr, 0},
    };
    for (const auto& c : cases)
    {
        TrenoxClass* klass = library.FindClass(kCoreModule, c.nameSpace, c.name);
        ASSERT_TRUE(klass) << c.name;
        if (c.method)
        {
            EXPECT_TRUE(library.trenox_class_get_method_from_name(klass, c.method, c.parameterCount)) << c.method;
        }
    }

    // The whole table of the engine's core module, nested classes by their path.
    auto find = [&](const char* nameSpace, std::string path)
    {
        // Splits at the first slash: for "A/B", A is looked up by name, then its nested classes
        // are gone through until one is called B. A path without a slash names the class itself.
        // The result is null if either part is not found.
        size_t slash = path.find('/');
        TrenoxClass* klass = library.FindClass(kCoreModule, nameSpace, path.substr(0, slash).c_str());
        if (!klass || slash == path.npos)
            return klass;
        void* iterator = nullptr;
        TrenoxClass* nested;
        do
            nested = library.trenox_class_get_nested_types(klass, &iterator);
        while (nested && path.substr(slash + 1) != library.trenox_class_get_name(nested));
        return nested;
    };
#define CHECK_CLASS(member, missing, nameSpace, name) EXPECT_TRUE(find(nameSpace, name)) << name;
#define CHECK_METHOD(member, missing, nameSpace, name, method)                                                         \
    EXPECT_TRUE(library.trenox_class_get_method_from_name(find(nameSpace, name), method, -1)) << name << "." << method;
    CORE_SCRIPTING_CLASSES(CHECK_CLASS, CHECK_METHOD)

    TrenoxClass* phase = library.FindClass(kCoreModule, "QuarnEngine.PlayerLoop", "EarlyUpdate");
    size_t systems = 0;
    for (void* iterator = nullptr; library.trenox_class_get_nested_types(phase, &iterator);)
        ++systems;
    EXPECT_EQ(33u, systems);
    // EarlyUpdate is a class here, not a namespace: a name inside it must not be found as if it
    // were one.
    EXPECT_FALSE(library.FindClass(kCoreModule, "QuarnEngine.PlayerLoop.EarlyUpdate", "XRUpdate"));

    // A wrapper must be what its native class says.
    TrenoxClass* texture = library.FindClass(kCoreModule, "QuarnEngine", "Texture");
    TrenoxClass* custom = library.FindClass(kCoreModule, "QuarnEngine", "CustomRenderTexture");
    EXPECT_TRUE(library.trenox_class_has_parent(custom, texture));
    // At least the header's 16 bytes and the 8 of the native object's address.
    EXPECT_GE(library.trenox_class_instance_size(custom), 24);
}

TEST(ScriptingRuntime, CallsMethods)
{
    const ScriptLibrary& library = ScriptLibrary::Get();
    TrenoxObject* counter = library.New("Counter");
    // The count begins at 1, so 41 more makes 42. Numbers are passed by address and come back
    // boxed.
    int32_t step = 41;
    EXPECT_EQ(42, library.Unbox<int32_t>(library.Call(counter, "Add", &step)));

    double factor = 0.5;
    // The length is in bytes: é takes two in UTF-8 and = is the third, so xx is left out. Half of
    // the 42 from above is the 21 in the text.
    TrenoxString* prefix = library.trenox_string_new_len("é=xx", 3);
    EXPECT_EQ(u"é=21", library.Text(library.Call(counter, "Describe", prefix, &factor)));
    TrenoxObject* loud = library.New("LoudCounter");
    EXPECT_EQ(u"é=0!", library.Text(library.Call(loud, "Describe", prefix, &factor)));

    Range by = {1, 2};
    bool changed = false;
    TrenoxObject* text = nullptr;
    // The struct goes in by address like a number, and so do the two parameters that Widen writes
    // to. The end of the range moves from 8 by 2 to 10.
    Range wide = library.Unbox<Range>(library.Call(counter, "Widen", &by, &changed, &text));
    EXPECT_EQ(2, wide.first);
    EXPECT_EQ(10, wide.last);
    EXPECT_TRUE(changed);
    EXPECT_EQ(u"wide", library.Text(text));

    // The receiver of a struct's method is its data.
    TrenoxObject* length = library.Invoke(library.FindGameClass("Range"), &wide, "Length", nullptr, nullptr);
    EXPECT_EQ(8, library.Unbox<int32_t>(length));

    TrenoxObject* tally = library.New("Tally");
    // The Tally begins at 100. This 5 makes it 105, and the one sent as a message below makes it
    // 110.
    int64_t more = 5;
    EXPECT_EQ(105, library.Unbox<int64_t>(library.Call(tally, "Add", &more)));

    // A message's argument in the wrong kind of number.
    int32_t five = 5;
    // An Int32 where Add takes 64 bits: InvokeMember has to convert it, since reading eight bytes
    // from a box that holds four could give a wrong sum. The assembly is found without its ".dll",
    // too.
    TrenoxObject* boxed = library.trenox_value_box(library.FindClass("mscorlib", "System", "Int32"), &five);
    void* arguments[] = {tally, library.trenox_string_new_wrapper("Add"), boxed};
    TrenoxObject* total = library.Invoke(library.FindClass(kCoreModule, "QuarnEngine", "SetupCoroutine"), nullptr,
                                         "InvokeMember", arguments, nullptr);
    EXPECT_EQ(110, library.Unbox<int64_t>(total));
}

// Counts how often the player's function was left, by return or by exception. That function is
// passed as a plain pointer and can't capture, so the count can't be an ordinary variable of the
// test.
static int s_CleanedFrames = 0;

TEST(ScriptingRuntime, ThrowsThroughThePlayersFrames)
{
    const ScriptLibrary& library = ScriptLibrary::Get();
    auto call = +[](TrenoxObject* self, TrenoxString* argument)
    {
        struct Frame
        {
            // Runs on a normal return and also when an exception passes through, which shows that
            // the player's frames are properly unwound.
            ~Frame() { ++s_CleanedFrames; }
        } frame;
        const ScriptLibrary& library = ScriptLibrary::Get();
        std::u16string kind = library.Text(reinterpret_cast<TrenoxObject*>(argument));
        if (kind == u"argument")
            library.trenox_raise_exception(library.trenox_get_exception_argument_null("target"));
        if (kind == u"engine")
        {
            const TrenoxAssembly* module = library.trenox_domain_assembly_open(nullptr, kCoreModule);
            library.trenox_raise_exception(library.trenox_exception_from_name_msg(
                library.trenox_assembly_get_image(module), "QuarnEngine", "QuarnException", "gone"));
        }
    };
    TrenoxObject* counter = library.New("Counter");
    auto callPlayer = [&](const char* argument, TrenoxObject** exception)
    {
        void* arguments[] = {library.trenox_string_new_wrapper(argument)};
        return library.Text(
            library.Invoke(library.FindGameClass("Counter"), counter, "CallPlayer", arguments, exception));
    };
    // Has to come before the function is added, since afterwards the call would succeed. The death
    // test makes the call in a process of its own, so this one goes on.
    EXPECT_DEATH(callPlayer("", nullptr), "Game.Counter::CallPlayer is called before the player is ready");
    library.trenox_add_internal_call("Game.Counter::CallPlayer", reinterpret_cast<TrenoxInternalCall>(call));
    EXPECT_EQ(u"returned", callPlayer("", nullptr));
    // The script catches this exception itself and returns its text. The next one is not caught:
    // it comes out through Invoke, whose result is then null.
    EXPECT_EQ(u"caught Value cannot be null.\nParameter name: target", callPlayer("argument", nullptr));
    TrenoxObject* exception = nullptr;
    EXPECT_EQ(u"null", callPlayer("engine", &exception));
    // A position of 0 means that the description begins with this text. The place in the sources
    // that follows is left open.
    EXPECT_EQ(0u,
              library.Describe(exception).find(u"QuarnException: gone\nGame.Counter:CallPlayer (System.String) (at "));
    // One each for the empty text, "argument" and "engine". The call in the death test did not
    // reach the player's function.
    EXPECT_EQ(3, s_CleanedFrames);

    library.Invoke(library.FindGameClass("Counter"), counter, "FailPlainly", nullptr, &exception);
    EXPECT_EQ(u"Exception: plain\nGame.Counter:FailPlainly ()\n", library.Describe(exception));
    library.Invoke(library.FindGameClass("Counter"), counter, "FailInEngine", nullptr, &exception);
    EXPECT_EQ(0u, library.Describe(exception).find(
                      u"ArgumentException: maxHits must be greater than 0\n"
                      u"Game.Counter:FailInEngine () (at Host/ScriptingRuntime/Tests/Scripts/Counter.cpp:"));
    library.Invoke(library.FindGameClass("Counter"), nullptr, "Fail", nullptr, &exception);
    EXPECT_EQ(0u, library.Describe(exception).find(u"NullReferenceException: "));
}

TEST(ScriptingRuntime, ThrowsWhereScriptsFollowNullOrDivideByIt)
{
    const ScriptLibrary& library = ScriptLibrary::Get();
    // Run by four new threads and by this one at the same time, since a fault has to become an
    // exception on whichever thread it happens.
    const auto follow = [&]
    {
        TrenoxThread* thread = library.trenox_thread_attach(library.trenox_domain_get());
        TrenoxObject* counter = library.New("Counter");
        for (int i = 0; i < 100; ++i)
            EXPECT_EQ(3201, library.Unbox<int32_t>(library.Call(counter, "Sum", nullptr, nullptr)));
        TrenoxObject* exception = nullptr;
        void* arguments[] = {nullptr};
        library.Invoke(library.FindGameClass("Counter"), nullptr, "CountOf", arguments, &exception);
        EXPECT_EQ(0u, library.Describe(exception).find(
                          u"NullReferenceException: Object reference not set to an instance of an object\n"
                          u"Game.Counter:CountOf (Game.Counter) (at Host/ScriptingRuntime/Tests/Scripts/Counter.cpp:"));
        int32_t zero = 0;
        arguments[0] = &zero;
        library.Invoke(library.FindGameClass("Counter"), counter, "Share", arguments, &exception);
        EXPECT_EQ(0u, library.Describe(exception).find(u"DivideByZeroException: "));
        library.trenox_thread_detach(thread);
    };
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back(follow);
    follow();
    for (std::thread& thread : threads)
        thread.join();

    // Faults outside of scripts must still end the process, be it a write to a bad address or a
    // signal that was merely raised. The other threads are joined before this, as a death test
    // forks, and a fork has only the thread that called it.
    EXPECT_DEATH(*reinterpret_cast<volatile int*>(16) = 1, "") << "no script has done that";
    EXPECT_DEATH(raise(SIGSEGV), "");
}

TEST(ScriptingRuntime, StepsThroughCoroutines)
{
    const ScriptLibrary& library = ScriptLibrary::Get();
    int32_t guards = CallCounter(library, "CountGuards"); // other tests may have left some
    TrenoxObject* counter = library.New("Counter");
    // With 2, the first steps give the numbers 1 and 2, the third gives null, and the fourth
    // throws.
    int32_t steps = 2;
    TrenoxObject* enumerator = library.Call(counter, "Steps", &steps);
    EXPECT_EQ(guards, CallCounter(library, "CountGuards")); // nothing runs before the first step
    ASSERT_TRUE(MoveNext(library, enumerator));
    EXPECT_EQ(1, library.Unbox<int32_t>(GetCurrent(library, enumerator)));
    ASSERT_TRUE(MoveNext(library, enumerator));
    EXPECT_EQ(2, library.Unbox<int32_t>(GetCurrent(library, enumerator)));
    ASSERT_TRUE(MoveNext(library, enumerator));
    EXPECT_FALSE(GetCurrent(library, enumerator));
    // While it is suspended, the coroutine accounts for one guard. Its end by an exception must
    // destroy that, too, which the same count checks below.
    EXPECT_EQ(guards + 1, CallCounter(library, "CountGuards"));
    TrenoxObject* exception = nullptr;
    EXPECT_FALSE(MoveNext(library, enumerator, &exception));
    const std::u16string description = library.Describe(exception);
    EXPECT_EQ(0u, description.find(u"InvalidOperationException: on purpose\n"));
    EXPECT_NE(std::u16string::npos, description.find(u".Counter:Steps () (at ")) << "the coroutine's name is missing";
    EXPECT_EQ(guards, CallCounter(library, "CountGuards"));
    // A coroutine that has ended by an exception stays ended. Nobody takes an exception here, so
    // another throw would fail the test.
    EXPECT_FALSE(MoveNext(library, enumerator));

    TrenoxObject* countdown = library.New("Countdown");
    EXPECT_TRUE(MoveNext(library, countdown));
    EXPECT_TRUE(MoveNext(library, countdown));
    EXPECT_EQ(0, library.Unbox<int32_t>(GetCurrent(library, countdown)));
    EXPECT_FALSE(MoveNext(library, countdown));
}

TEST(ScriptingRuntime, CollectsWhatNobodyHolds)
{
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "the collector does not run under the thread sanitizer";
#endif
    const ScriptLibrary& library = ScriptLibrary::Get();
    constexpr int kCount = 200;
    library.trenox_gc_collect(0); // what other tests left
    int32_t finalizedBefore = CallCounter(library, "CountFinalized");
    std::vector<uint32_t> strong, weak;
    // Must not be inlined: its frame has to be gone before the collections, or the last objects
    // might still be found in it.
    auto make = [&]() __attribute__((noinline))
    {
        for (int i = 0; i < kCount; ++i)
        {
            TrenoxObject* object = library.New("LoudCounter");
            // Odd numbers get a strong handle, so 100 of the 200 objects must live. Later,
            // strong[i / 2] finds the handle again: object 7 has strong[3].
            if (i % 2)
                strong.push_back(library.trenox_gchandle_new(object, true));
            weak.push_back(library.trenox_gchandle_new_weakref(object, false));
            int32_t steps = 3;
            MoveNext(library, library.Call(library.New("Counter"), "Steps", &steps));
        }
    };
    make();
    EXPECT_GE(CallCounter(library, "CountGuards"), kCount);
    ClearStack();
    // With mode 0, even a collection that is asked for must take nothing, so object 0, which has
    // just a weak handle, is still there. Mode 1 turns collecting on again.
    library.trenox_gc_set_mode(0);
    library.trenox_gc_collect(0);
    EXPECT_TRUE(library.trenox_gchandle_get_target(weak[0]));
    library.trenox_gc_set_mode(1);
    ClearStack();
    library.trenox_gc_collect(0);

    // A conservative collector may keep a few.
    int32_t finalized = CallCounter(library, "CountFinalized") - finalizedBefore;
    // Of the 100 objects without a strong handle, more than 90 must be finalized, and none beyond
    // those 100.
    EXPECT_GT(finalized, kCount / 2 - 10);
    EXPECT_LE(finalized, kCount / 2);
    EXPECT_LT(CallCounter(library, "CountGuards"), 10);
    int alive = 0;
    for (int i = 0; i < kCount; ++i)
    {
        TrenoxObject* target = library.trenox_gchandle_get_target(weak[i]);
        alive += target != nullptr;
        if (i % 2)
        {
            EXPECT_EQ(library.trenox_gchandle_get_target(strong[i / 2]), target);
        }
    }
    // Weak handles must be cleared for exactly as many objects as were finalized: with 97
    // finalized, 103 are alive.
    EXPECT_EQ(kCount - finalized, alive);
    for (uint32_t handle : strong)
        library.trenox_gchandle_free(handle);
    for (uint32_t handle : weak)
        library.trenox_gchandle_free(handle);
}

TEST(ScriptingRuntime, FindsLiveObjects)
{
    const ScriptLibrary& library = ScriptLibrary::Get();
    // The search reports objects of this class and those derived from it. Others, such as lists
    // and arrays, are followed but left out.
    TrenoxClass* filter = library.FindClass(kCoreModule, "QuarnEngine", "Object");
    auto trace = [&](TrenoxObject* root)
    {
        // Static, so that the lambda below can use it without a capture and still become a
        // function pointer. The caller gets a copy, as the next search clears it.
        static std::vector<TrenoxObject*> s_Found;
        s_Found.clear();
        auto collect = [](TrenoxObject** objects, int count, void*)
        { s_Found.insert(s_Found.end(), objects, objects + count); };
        void* state = library.trenox_quarn_liveness_allocate_struct(filter, 10, collect, nullptr, nullptr);
        // No thread may change references while they are followed, so the others stand still until
        // the search is finalized.
        library.trenox_stop_gc_world();
        if (root)
            library.trenox_quarn_liveness_calculation_from_root(root, state);
        else
            library.trenox_quarn_liveness_calculation_from_statics(state);
        library.trenox_quarn_liveness_finalize(state);
        library.trenox_start_gc_world();
        library.trenox_quarn_liveness_free_struct(state);
        std::sort(s_Found.begin(), s_Found.end());
        return s_Found;
    };

    // root -> its list's array -> first -> (a field that no declaration of the list knows) -> back to root
    TrenoxObject* root = library.New("Counter");
    TrenoxObject* first = library.New("Counter");
    TrenoxObject* other = library.New("Counter");
    auto hold = [&](TrenoxObject* holder, TrenoxObject* held)
    {
        // Element 0 of an array stands at byte 32, the fifth word, and the list's items at byte
        // 16. The list's size is not changed, so the search has to go by the array. The barrier
        // tells the collector of the new reference.
        TrenoxArray* items = library.trenox_array_new(filter, 1);
        reinterpret_cast<TrenoxObject**>(items)[4] = held;
        auto* list = FieldOf<char*>(library, holder, "others");
        library.trenox_gc_wbarrier_set_field(nullptr, reinterpret_cast<void**>(list + 16), items);
    };
    hold(root, first);
    hold(first, root);
    // The two hold each other: the search must end in spite of the circle, and report each object
    // once.
    std::vector<TrenoxObject*> expected = {root, first};
    std::sort(expected.begin(), expected.end());
    EXPECT_EQ(expected, trace(root));

    void* arguments[] = {other};
    library.Invoke(library.FindGameClass("Counter"), nullptr, "SetFavourite", arguments, nullptr);
    std::vector<TrenoxObject*> fromStatics = trace(nullptr);
    EXPECT_TRUE(std::binary_search(fromStatics.begin(), fromStatics.end(), other));
    // What holds root are variables of this test and the list of first, and no static field of a
    // script leads there.
    EXPECT_FALSE(std::binary_search(fromStatics.begin(), fromStatics.end(), root));

    // What a coroutine holds in its local variables.
    int32_t steps = 1;
    TrenoxObject* enumerator = library.Call(other, "Steps", &steps);
    // Nothing of a coroutine runs before its first step, so one is needed for its local variables
    // to be set.
    MoveNext(library, enumerator);
    EXPECT_EQ(2u, trace(enumerator).size());
}

TEST(ScriptingRuntime, ServesManyThreads)
{
    const ScriptLibrary& library = ScriptLibrary::Get();
    EXPECT_TRUE(library.trenox_thread_current());
    std::atomic<int> running = 4;
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; ++t)
    {
        threads.emplace_back(
            [&, t]
            {
                EXPECT_FALSE(library.trenox_thread_current());
                TrenoxThread* thread = library.trenox_thread_attach(library.trenox_domain_get());
                EXPECT_EQ(thread, library.trenox_thread_current());
                std::minstd_rand random(t);
                // Zero stands for no handle: its target is null and freeing it does nothing, so
                // empty places need no case of their own.
                uint32_t handles[16] = {};
                for (int i = 0; i < 1500; ++i)
                {
                    // Replaces a random one of 16 places, so that objects live for different times
                    // while others are collected.
                    uint32_t& handle = handles[random() % 16];
                    if (TrenoxObject* old = library.trenox_gchandle_get_target(handle))
                    {
                        EXPECT_EQ(t, FieldOf<int32_t>(library, old, "count") % 10);
                    }
                    library.trenox_gchandle_free(handle);
                    TrenoxObject* counter = library.New("Counter");
                    // The last digit is the thread's: with i = 37 and t = 3, the count is 373. If
                    // an old object shows another digit, its memory was reused although a strong
                    // handle held it.
                    FieldOf<int32_t>(library, counter, "count") = i * 10 + t;
                    handle = library.trenox_gchandle_new(counter, true);
                    TrenoxObject* exception = nullptr;
                    if (i % 50 == 0)
                    {
                        library.Invoke(library.FindGameClass("Counter"), counter, "Fail", nullptr, &exception);
                        EXPECT_TRUE(exception);
                    }
                }
                for (uint32_t handle : handles)
                    library.trenox_gchandle_free(handle);
                if (t % 2) // the others end attached
                    library.trenox_thread_detach(thread);
                // Comes last, since the loop below stops collecting once it reads 0.
                --running;
            });
    }
    while (running)
    {
        library.trenox_gc_collect(0);
        library.trenox_stop_gc_world();
        library.trenox_start_gc_world();
        std::this_thread::yield();
    }
    for (std::thread& thread : threads)
        thread.join();
    // Once more with the threads gone: those that ended attached must be neither waited for nor
    // searched.
    library.trenox_gc_collect(0);
}
