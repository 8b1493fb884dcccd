/*
 * Binds the engine's core module to C++: it registers classes, fields and methods under the names
 * the player looks up, and answers the player's calls. Registration happens in the constructors of
 * static objects, so it runs during static initialisation and needs no call. The answers go
 * through the listener pointers at the top, which the setters at the end fill; a null pointer
 * means that nobody listens. Log messages of the main thread go straight to the listener, while
 * those of other threads wait in a locked list until ExecuteTasks hands them out, once a frame.
 */
#include "Host/ScriptingRuntime/Collector.h"
#include "Host/ScriptingRuntime/Exports.h"
#include "ScriptClasses/QuarnEngine.h"

#include <mutex>
#include <vector>

// The classes of the engine's core module that have a C++ type, and the methods that the player calls for an answer.
// Everything else that it looks up there is in CoreModuleNames.cpp.

namespace QuarnEngine
{

namespace
{

// CoreModuleNames.cpp repeats this string, and the two must stay equal: the code there looks in
// the image of this name to see which classes are declared already.
constexpr const char* kAssembly = "QuarnEngine.CoreModule.dll";

// Null allows quitting; see MayQuit.
bool (*s_MayQuit)() = nullptr;
void (*s_LogListener)(const std::string& message, LogType type) = nullptr;
// Guards s_LateMessages alone. The listener is called without it, so a listener may log, or wait
// for a thread that logs.
std::mutex s_LateMessagesMutex;
std::vector<std::pair<std::string, LogType>> s_LateMessages; // of other threads, for the listener
// Set while HearLateMessages runs. CallLogCallback reads it on the main-thread branch only, which
// is why it needs neither the mutex nor an atomic.
bool s_AreLateMessagesHeard = false;
void (*s_LowMemoryListener)() = nullptr;
void (*s_BeforeRenderListener)() = nullptr;
void (*s_LoadListener)(Scene scene) = nullptr;

// --- Called by the player ---

/// Runs one step of a coroutine; the address is that of a bool: whether there is more to come.
void InvokeMoveNext(IEnumerator* enumerator, void* hasMore)
{
    // The interface's method is the same for every enumerator and is looked up once; its
    // implementation depends on the enumerator's class and is looked up at each step.
    static const TrenoxMethod* const s_MoveNext = FindMethod(ClassOf<IEnumerator>(), "MoveNext");
    const TrenoxMethod* moveNext = FindImplementation(enumerator->GetClass(), s_MoveNext);
    // The frame needs a name to live until the call has returned; an unnamed temporary would be
    // gone before the next line.
    CallFrame frame(moveNext);
    // MoveNext takes no arguments, hence the null. The player's own address serves as the result
    // slot, so the bool lands there without being boxed.
    moveNext->invoke(*moveNext, enumerator, nullptr, hasMore);
}

// Double is the common form between any two number types, so ten readers and ten writers cover
// every pair. It holds whole numbers exactly up to 2 to the 53rd.
template <class T>
double ReadNumber(const void* value)
{
    return *static_cast<const T*>(value);
}

// The cast to a whole type drops the fraction: 2.9 is written as 2 and -2.9 as -2.
template <class T>
void WriteNumber(double number, void* value)
{
    *static_cast<T*>(value) = T(number);
}

struct NumberType
{
    ElementType code;
    double (*read)(const void*);
    void (*write)(double, void*);
};

// Types without a row, bool for instance, are not converted: InvokeMember accepts them only if the
// argument has exactly the parameter's class.
constexpr NumberType kNumberTypes[] = {
    {kElementInt8, ReadNumber<int8_t>, WriteNumber<int8_t>},
    {kElementUInt8, ReadNumber<uint8_t>, WriteNumber<uint8_t>},
    {kElementInt16, ReadNumber<int16_t>, WriteNumber<int16_t>},
    {kElementUInt16, ReadNumber<uint16_t>, WriteNumber<uint16_t>},
    {kElementInt32, ReadNumber<int32_t>, WriteNumber<int32_t>},
    {kElementUInt32, ReadNumber<uint32_t>, WriteNumber<uint32_t>},
    {kElementInt64, ReadNumber<int64_t>, WriteNumber<int64_t>},
    {kElementUInt64, ReadNumber<uint64_t>, WriteNumber<uint64_t>},
    {kElementFloat, ReadNumber<float>, WriteNumber<float>},
    {kElementDouble, ReadNumber<double>, WriteNumber<double>},
};

// Returns null for a class that is no number, which callers must check.
const NumberType* FindNumberType(const TrenoxClass* klass)
{
    for (const NumberType& type : kNumberTypes)
    {
        // An enum counts as the number type beneath it, so an enum stored as uint8_t is read and
        // written by the kElementUInt8 row.
        if (type.code == (klass->isEnum ? klass->element : klass)->type.code)
            return &type;
    }
    return nullptr;
}

/// Calls a method with one argument, which a message brought along boxed: numbers become what the parameter asks for.
System::Object* InvokeMember(System::Object* receiver, std::string name, System::Object* argument)
{
    TrenoxClass* klass = receiver->GetClass();
    // The count of 1 is part of the lookup: a method of this name with no parameter or with two
    // does not match, and the message ends in the exception below.
    const TrenoxMethod* method = FindMethod(klass, name, 1);
    if (!method)
        Throw<System::MissingMethodException>(klass->FullName() + "." + name);

    const TrenoxClass* wanted = method->parameters[0]->klass;
    void* value = argument;
    uint64_t number = 0;
    if (wanted->isValueType)
    {
        // A null argument leaves from null, so it ends in the ArgumentException if the parameter
        // is a value type. For a reference parameter null is passed on as it is.
        const NumberType* from = argument ? FindNumberType(argument->GetClass()) : nullptr;
        const NumberType* to = FindNumberType(wanted);
        // An equal class is tested first, so structs such as Vector3 get through without a number
        // type, and a long is not sent through double. The value lies right behind the object
        // header, at argument + 1. Otherwise the number is rewritten: a boxed int 3 for a float
        // parameter is read as 3.0 and stored as 3.0f in the first four bytes of number, whose
        // eight bytes suffice for the widest type.
        if (argument && argument->GetClass() == wanted)
            value = argument + 1;
        else if (from && to)
            to->write(from->read(argument + 1), value = &number);
        else
            Throw<System::ArgumentException>("No " + wanted->FullName() + " can be made of the argument.");
    }
    else if (argument && !argument->GetClass()->DerivesFrom(wanted))
    {
        Throw<System::ArgumentException>("The argument is no " + wanted->FullName() + ".");
    }
    // value is itself the array of one argument pointer, so its address is passed. number must
    // stay alive until the call returns, because value may point to it.
    return trenox_runtime_invoke(method, method->IsStatic() ? nullptr : receiver, &value, nullptr);
}

// Gives the short class name, followed by the message if there is one: an ArgumentException with
// the message "Bad" becomes "ArgumentException: Bad". Both outputs are set on each path, and a
// null stack trace is replaced by a string object.
void ExtractStringFromException(System::Exception* exception, String*& message, String*& stackTrace)
{
    std::string text = exception->GetClass()->name;
    if (exception->message && exception->message->Length())
        text += ": " + exception->message->Utf8();
    message = String::New(text);
    stackTrace = exception->stackTrace ? exception->stackTrace : String::New("");
}

// May be called on any thread. The second string is ignored. Without a listener, a message of the
// main thread is dropped here, while one of another thread is still queued and dropped at the next
// HearLateMessages.
void CallLogCallback(std::string message, std::string, int32_t type, bool isMainThread)
{
    if (!isMainThread)
    {
        const std::lock_guard lock(s_LateMessagesMutex);
        s_LateMessages.emplace_back(std::move(message), LogType(type));
    }
    else if (s_LogListener && !s_AreLateMessagesHeard) // no listener hears what it logs itself
    {
        s_LogListener(message, LogType(type));
    }
}

// Hands queued messages to the listener in the order they came in. The caller must be on the main
// thread, since the flag it sets has no lock.
void HearLateMessages()
{
    std::vector<std::pair<std::string, LogType>> messages;
    {
        // Swapping empties the shared list in one short step, so other threads can go on logging
        // while the listener runs. What they add meanwhile waits for the next frame.
        const std::lock_guard lock(s_LateMessagesMutex);
        messages.swap(s_LateMessages);
    }
    s_AreLateMessagesHeard = true;
    for (const auto& [message, type] : messages)
        try
        {
            // Tested anew for each message, because the listener may remove itself through
            // SetLogListener while the loop runs.
            if (s_LogListener)
                s_LogListener(message, type);
        }
        catch (...)
        {
            // Caught per message, so one failure costs neither the remaining messages nor the
            // reset of the flag below. The flag is still set here, which keeps a log callback on
            // this thread from reaching the listener that just failed.
            Debug::LogException(CurrentException());
        }
    s_AreLateMessagesHeard = false;
}

/// Called once a frame, while no script runs.
void ExecuteTasks()
{
    // Comes first, so that the listeners have returned before the collector gets its turn.
    HearLateMessages();
    Collector::Rest();
}

/// A check that fails must not keep the game from ending.
bool MayQuit()
{
    try
    {
        // Only a check that returns false holds the player back; no check at all means yes.
        return !s_MayQuit || s_MayQuit();
    }
    catch (...)
    {
        Debug::LogException(CurrentException());
        return true;
    }
}

// Its constructor runs once, for the static object declared with it, and binds the functions above
// to script names. The player finds them by these exact strings, so a changed spelling cuts the
// connection without an error from the C++ compiler.
struct CalledByPlayer
{
    CalledByPlayer()
    {
        // Class<void> is used for classes that have no C++ type and serve here only as holders of
        // static methods. Quitting and unloading both lead to CloseEngine.
        Class<void>("QuarnEngine.Application", kAssembly)
            .StaticMethod("Internal_ApplicationWantsToQuit", &MayQuit)
            .StaticMethod("Internal_ApplicationQuit", &EngineVisit::CloseEngine)
            .StaticMethod("Internal_ApplicationUnload", &EngineVisit::CloseEngine)
            .StaticMethod("CallLogCallback", &CallLogCallback)
            .StaticMethod("CallLowMemory",
                          [](int32_t)
                          {
                              // The level that the player passes is ignored: the listener takes no
                              // argument.
                              if (s_LowMemoryListener)
                                  s_LowMemoryListener();
                          })
            .StaticMethod("InvokeOnBeforeRender",
                          []
                          {
                              if (s_BeforeRenderListener)
                                  s_BeforeRenderListener();
                          });
        Class<void>("QuarnEngine.SceneManagement.SceneManager", kAssembly)
            .StaticMethod("Internal_SceneLoaded",
                          [](int32_t scene, int32_t)
                          {
                              // The braces make a Scene from the player's integer; the second
                              // argument is ignored.
                              if (s_LoadListener)
                                  s_LoadListener({scene});
                          });
        // Both are fixed answers, whatever exception or object is passed in.
        Class<void>("QuarnEngine.Debug", kAssembly)
            .StaticMethod("CallOverridenDebugHandler", [](System::Exception*, Object*) { return false; })
            .StaticMethod("IsLoggingEnabled", [] { return true; });
        Class<void>("QuarnEngine.QuarnSynchronizationContext", kAssembly).StaticMethod("ExecuteTasks", &ExecuteTasks);
        Class<void>("QuarnEngine.ScriptingUtility", kAssembly)
            .StaticMethod("IsManagedCodeWorking", [] { return true; });
        Class<void>("QuarnEngine.SetupCoroutine", kAssembly)
            .StaticMethod("InvokeMoveNext", &InvokeMoveNext)
            .StaticMethod("InvokeMember", &InvokeMember);
        Class<void>("QuarnEngine.StackTraceUtility", kAssembly)
            .StaticMethod("ExtractStackTrace", &GetStackTrace)
            .StaticMethod("ExtractStringFromExceptionInternal", &ExtractStringFromException);
    }
} s_CalledByPlayer;

// --- Objects ---

const auto s_Object = Class<Object>("QuarnEngine.Object", kAssembly).ConstructedAtBirth();
// The second template argument is the parent class. It must match the C++ type's place in the
// script hierarchy, since checks such as DerivesFrom in InvokeMember depend on it.
const auto s_Component = Class<Component, Object>("QuarnEngine.Component", kAssembly).ConstructedAtBirth();
const auto s_Behaviour = Class<Behaviour, Component>("QuarnEngine.Behaviour", kAssembly).ConstructedAtBirth();
const auto s_GameObject = Class<GameObject, Object>("QuarnEngine.GameObject", kAssembly).ConstructedAtBirth();
const auto s_Transform = Class<Transform, Component>("QuarnEngine.Transform", kAssembly).ConstructedAtBirth();
const auto s_RectTransform =
    Class<RectTransform, Transform>("QuarnEngine.RectTransform", kAssembly)
        .ConstructedAtBirth()
        .StaticMethod("SendReapplyDrivenProperties", [](RectTransform*) {}); // no script drives others yet
const auto s_MonoBehaviour =
    Class<MonoBehaviour, Behaviour>("QuarnEngine.MonoBehaviour", kAssembly).ConstructedAtBirth();
const auto s_ScriptableObject =
    Class<ScriptableObject, Object>("QuarnEngine.ScriptableObject", kAssembly).ConstructedAtBirth();

const auto s_TextAsset = Class<TextAsset, Object>("QuarnEngine.TextAsset", kAssembly).ConstructedAtBirth();

const auto s_YieldInstruction = Class<YieldInstruction>("QuarnEngine.YieldInstruction", kAssembly);
// A field is given by its script name and its C++ member, so the name can be looked up while the
// place follows from the C++ type.
const auto s_WaitForSeconds = Class<WaitForSeconds, YieldInstruction>("QuarnEngine.WaitForSeconds", kAssembly)
                                  .Field("seconds", &WaitForSeconds::seconds, kPrivate);
const auto s_WaitForFixedUpdate =
    Class<WaitForFixedUpdate, YieldInstruction>("QuarnEngine.WaitForFixedUpdate", kAssembly);
const auto s_WaitForEndOfFrame = Class<WaitForEndOfFrame, YieldInstruction>("QuarnEngine.WaitForEndOfFrame", kAssembly);
const auto s_AsyncOperation =
    Class<AsyncOperation, YieldInstruction>("QuarnEngine.AsyncOperation", kAssembly).ConstructedAtBirth();
const auto s_Coroutine = Class<Coroutine, YieldInstruction>("QuarnEngine.Coroutine", kAssembly).ConstructedAtBirth();

const auto s_QuarnException = Class<QuarnException, System::Exception>("QuarnEngine.QuarnException", kAssembly);

const auto s_AnimationCurve = Class<AnimationCurve>("QuarnEngine.AnimationCurve", kAssembly);
const auto s_Gradient = Class<Gradient>("QuarnEngine.Gradient", kAssembly);
const auto s_RectOffset = Class<RectOffset>("QuarnEngine.RectOffset", kAssembly);

// --- Attributes and interfaces ---

const auto s_SerializeField = Class<SerializeField, System::Attribute>("QuarnEngine.SerializeField", kAssembly);
const auto s_SerializeReference =
    Class<SerializeReference, System::Attribute>("QuarnEngine.SerializeReference", kAssembly);
// One attribute has room for three component types, each in a field of its own.
const auto s_RequireComponent = Class<RequireComponent, System::Attribute>("QuarnEngine.RequireComponent", kAssembly)
                                    .With<System::AttributeUsageAttribute>(4, true, true)
                                    .Field("m_Type0", &RequireComponent::type0)
                                    .Field("m_Type1", &RequireComponent::type1)
                                    .Field("m_Type2", &RequireComponent::type2);
const auto s_DisallowMultipleComponent =
    Class<DisallowMultipleComponent, System::Attribute>("QuarnEngine.DisallowMultipleComponent", kAssembly)
        .With<System::AttributeUsageAttribute>(4, false, false);
const auto s_DefaultExecutionOrder =
    Class<DefaultExecutionOrder, System::Attribute>("QuarnEngine.DefaultExecutionOrder", kAssembly)
        .With<System::AttributeUsageAttribute>(4, false, true)
        .Field("m_Order", &DefaultExecutionOrder::order, kPrivate);
// Declared as Class<void> and tied to the C++ type by StandsFor. Its two methods are abstract, so
// the code comes from the classes that implement the interface.
const auto s_ISerializationCallbackReceiver = Class<void>("QuarnEngine.ISerializationCallbackReceiver", kAssembly)
                                                  .StandsFor<ISerializationCallbackReceiver>()
                                                  .Interface()
                                                  .AbstractMethod<void()>("OnAfterDeserialize")
                                                  .AbstractMethod<void()>("OnBeforeSerialize");

// --- Structs ---

struct Structs
{
    // Registers the value types whose fields are reached by name. Fields marked kPrivate are
    // declared private to scripts too; the others are public.
    Structs()
    {
        Class<Vector2>("QuarnEngine.Vector2", kAssembly).Field("x", &Vector2::x).Field("y", &Vector2::y);
        Class<Vector3>("QuarnEngine.Vector3", kAssembly)
            .Field("x", &Vector3::x)
            .Field("y", &Vector3::y)
            .Field("z", &Vector3::z);
        Class<Vector4>("QuarnEngine.Vector4", kAssembly)
            .Field("x", &Vector4::x)
            .Field("y", &Vector4::y)
            .Field("z", &Vector4::z)
            .Field("w", &Vector4::w);
        Class<Vector2Int>("QuarnEngine.Vector2Int", kAssembly)
            .Field("x", &Vector2Int::x, kPrivate)
            .Field("y", &Vector2Int::y, kPrivate);
        Class<Vector3Int>("QuarnEngine.Vector3Int", kAssembly)
            .Field("x", &Vector3Int::x, kPrivate)
            .Field("y", &Vector3Int::y, kPrivate)
            .Field("z", &Vector3Int::z, kPrivate);
        Class<Quaternion>("QuarnEngine.Quaternion", kAssembly)
            .Field("x", &Quaternion::x)
            .Field("y", &Quaternion::y)
            .Field("z", &Quaternion::z)
            .Field("w", &Quaternion::w);
        Class<Color>("QuarnEngine.Color", kAssembly)
            .Field("r", &Color::r)
            .Field("g", &Color::g)
            .Field("b", &Color::b)
            .Field("a", &Color::a);
        Class<Color32>("QuarnEngine.Color32", kAssembly)
            .Field("r", &Color32::r)
            .Field("g", &Color32::g)
            .Field("b", &Color32::b)
            .Field("a", &Color32::a);
        // Stored as a corner and a size, not as two corners; RectInt does the same with integers.
        Class<Rect>("QuarnEngine.Rect", kAssembly)
            .Field("x", &Rect::x, kPrivate)
            .Field("y", &Rect::y, kPrivate)
            .Field("width", &Rect::width, kPrivate)
            .Field("height", &Rect::height, kPrivate);
        Class<RectInt>("QuarnEngine.RectInt", kAssembly)
            .Field("x", &RectInt::x, kPrivate)
            .Field("y", &RectInt::y, kPrivate)
            .Field("width", &RectInt::width, kPrivate)
            .Field("height", &RectInt::height, kPrivate);
        Class<Bounds>("QuarnEngine.Bounds", kAssembly)
            .Field("center", &Bounds::center, kPrivate)
            .Field("extents", &Bounds::extents, kPrivate);
        Class<BoundsInt>("QuarnEngine.BoundsInt", kAssembly)
            .Field("position", &BoundsInt::position, kPrivate)
            .Field("size", &BoundsInt::size, kPrivate);
        Class<LayerMask>("QuarnEngine.LayerMask", kAssembly).Field("value", &LayerMask::value, kPrivate);
        Class<PropertyName>("QuarnEngine.PropertyName", kAssembly).Field("id", &PropertyName::id, kPrivate);
        Class<Hash128>("QuarnEngine.Hash128", kAssembly)
            .Field("a", &Hash128::a, kPrivate)
            .Field("b", &Hash128::b, kPrivate);
        Class<Keyframe>("QuarnEngine.Keyframe", kAssembly)
            .Field("time", &Keyframe::time, kPrivate)
            .Field("value", &Keyframe::value, kPrivate)
            .Field("inTangent", &Keyframe::inTangent, kPrivate)
            .Field("outTangent", &Keyframe::outTangent, kPrivate)
            .Field("weightedMode", &Keyframe::weightedMode, kPrivate)
            .Field("inWeight", &Keyframe::inWeight, kPrivate)
            .Field("outWeight", &Keyframe::outWeight, kPrivate);
        Class<GradientColorKey>("QuarnEngine.GradientColorKey", kAssembly)
            .Field("color", &GradientColorKey::color)
            .Field("time", &GradientColorKey::time);
        Class<GradientAlphaKey>("QuarnEngine.GradientAlphaKey", kAssembly)
            .Field("alpha", &GradientAlphaKey::alpha)
            .Field("time", &GradientAlphaKey::time);
        // Their numbers are reached as bytes only.
        Class<Matrix4x4>("QuarnEngine.Matrix4x4", kAssembly);
        Class<SphericalHarmonicsL2>("QuarnEngine.Rendering.SphericalHarmonicsL2", kAssembly);
        Class<Resolution>("QuarnEngine.Resolution", kAssembly);
        Class<DisplayInfo>("QuarnEngine.DisplayInfo", kAssembly).Field("name", &DisplayInfo::name);
    }
} s_Structs;

} // namespace

// There is one listener at a time: a new one replaces the old, and null ends listening. The player
// is told as well, so that it knows whether a callback is wanted.
void Application::SetLogListener(void (*listener)(const std::string& message, LogType type))
{
    // Static, so the internal call is set up at the first use and kept.
    static InternalCall<void(bool)> s_SetDefined("QuarnEngine.Application::SetLogCallbackDefined");
    // Stored before the player is told, so a message that arrives right after the switch already
    // finds the new listener.
    s_LogListener = listener;
    s_SetDefined(listener != nullptr);
}

// Like the setters below, it replaces the previous function, and null removes it. There is no
// lock, so set it on the thread on which the player calls.
void Application::SetQuitCheck(bool (*mayQuit)())
{
    s_MayQuit = mayQuit;
}

void Application::SetLowMemoryListener(void (*listener)())
{
    s_LowMemoryListener = listener;
}

void Application::SetBeforeRenderListener(void (*listener)())
{
    s_BeforeRenderListener = listener;
}

void SceneManager::SetLoadListener(void (*listener)(Scene scene))
{
    s_LoadListener = listener;
}

} // namespace QuarnEngine
