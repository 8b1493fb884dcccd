/*
 * Builds the shared description of a script class: which kind of script it is, and which of its
 * methods answers which engine message. GetOrCreateMonoScriptCache first looks for a living
 * description. Failing that, it classifies the class, collects its methods by name and checks each
 * candidate's signature, logging those that don't fit. The mutex is held for looking up and
 * publishing but not for the building between, so two threads may describe the same class at once
 * and the later one drops its work. Modules must register their messages before the classes that
 * use them are described, since a finished description gets no new methods.
 */
#include "Runtime/Mono/MonoScriptCache.h"

#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/String.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/ScriptClassAttributes.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Threads/Mutex.h"

namespace
{
// One row of the message table. A row without a name is passed over, as are the seven rows from
// kFirstModuleScriptMessage (20) to 26 until a module fills them. A validator replaces the
// standard check for parameters and coroutines.
struct MessageSlot
{
    const char* name = nullptr;
    ScriptMessageValidator validator = nullptr;
};

// The method needs two parameters that can both take a RenderTexture. The standard check would
// refuse it for having parameters at all, hence a validator of its own.
ScriptingMethodPtr ValidateOnRenderImage(ScriptingMethodPtr method, ScriptingClassPtr scriptClass,
                                         const Object* context)
{
    const ScriptingClassPtr texture = GetCoreScriptingClasses().RenderTexture;
    if (!texture)
        return nullptr; // a game that never names the class ships without it
    return ValidateMethodParameters(method, scriptClass, {texture, texture}, context) ? method : nullptr;
}

// Expects an array of floats and an integer, in this order.
ScriptingMethodPtr ValidateOnAudioFilterRead(ScriptingMethodPtr method, ScriptingClassPtr scriptClass,
                                             const Object* context)
{
    const CommonScriptingClasses& classes = GetCommonScriptingClasses();
    return ValidateMethodParameters(method, scriptClass, {classes.singleArray, classes.int32}, context) ? method
                                                                                                        : nullptr;
}

/// Indexed by ScriptMessage.
MessageSlot s_Messages[kScriptMessageCount] = {
    {"Update"},
    {"LateUpdate"},
    {"FixedUpdate"},
    {"Awake"},
    {"__internalAwake"},
    {"Start"}, // the plain one
    {"OnRenderObject"},
    {"OnEnable"},
    {"OnEnableINTERNAL"},
    {"OnDisable"},
    {"OnDisableINTERNAL"},
    {"Start"},
    {"OnRenderImage", &ValidateOnRenderImage},
    {"OnDrawGizmos"},
    {"OnDrawGizmosSelected"},
    {"OnGUI"},
    {"OnValidate"},
    {"OnDestroy"},
    {"OnAudioFilterRead", &ValidateOnAudioFilterRead},
    {"OnDidApplyAnimationProperties"},
};

// It is not held while a class is examined, only while a cache is looked up or stored.
Mutex s_Mutex; // guards the MonoManager's caches: loading threads read scripts, too

// Bits in the attributes of a method's parameter. A by-reference parameter with neither bit is a
// plain "ref".
constexpr uint32_t kParameterIn = 1;
constexpr uint32_t kParameterOut = 2;

ScriptingClassPtr GetParameterClass(ScriptingMethodPtr method, uint32_t index)
{
    return scripting_class_from_type(scripting_method_get_param(method, index));
}

// --- Which class can be what ---

/// Whether the class, or one of its base classes below Component, says that it extends a native component.
bool ExtendsNativeClass(ScriptingClassPtr scriptClass)
{
    const CoreScriptingClasses& classes = GetCoreScriptingClasses();
    // The loop below stops only at Component, so the class must be known to descend from it.
    // Otherwise the walk would run past the root of the hierarchy.
    if (!classes.Component || !scripting_class_is_subclass_of(scriptClass, classes.Component))
        return false;
    for (; scriptClass != classes.Component; scriptClass = scripting_class_get_parent(scriptClass))
        if (scripting_class_has_attribute(scriptClass, classes.ExtensionOfNativeClassAttribute))
            return true;
    return false;
}

// The first test that applies decides, so the order matters: an abstract generic class is reported
// as abstract, and an abstract MonoBehaviour never counts as a component. The test for null comes
// first because the later ones need a class to ask.
ScriptClassKind Classify(ScriptingClassPtr scriptClass)
{
    const CoreScriptingClasses& classes = GetCoreScriptingClasses();
    if (!scriptClass)
        return kScriptClassMissing;
    if (scripting_class_is_abstract(scriptClass))
        return kScriptClassAbstract;
    if (scripting_class_is_generic(scriptClass) || scripting_class_is_inflated(scriptClass))
        return kScriptClassGeneric;
    if (scripting_class_is_subclass_of(scriptClass, classes.MonoBehaviour))
        return kScriptComponent;
    if (scripting_class_is_subclass_of(scriptClass, classes.ScriptableObject))
        return kScriptableObject;
    // Reached only by classes that are neither MonoBehaviour nor ScriptableObject. The attribute
    // somewhere below Component makes the difference between a usable class and an error.
    return ExtendsNativeClass(scriptClass) ? kNativeClassExtension : kScriptClassNotDerived;
}

// --- Which method answers which message ---

/// The methods of a class and its base classes by name. A class hides those of its bases, and of several in one class
/// the first counts.
class MethodsByName
{
public:
    // Walks from the class up to its bases and relies on insert keeping an entry that is already
    // there. If A derives from B and both have Update, A's is inserted first and B's changes
    // nothing.
    explicit MethodsByName(ScriptingClassPtr scriptClass)
    {
        const ScriptingClassPtr last = GetCoreScriptingClasses().Object;
        // The engine's Object class is still searched, but nothing above it. A class that doesn't
        // descend from it is followed until there is no parent left.
        for (; scriptClass; scriptClass = scriptClass != last ? scripting_class_get_parent(scriptClass) : nullptr)
        {
            void* iterator = nullptr;
            while (const ScriptingMethodPtr method = scripting_class_get_methods(scriptClass, &iterator))
                if (scripting_method_is_instance(method))
                    m_Methods.insert(core::string_ref(scripting_method_get_name(method)), method);
        }
    }

    ScriptingMethodPtr Find(const char* name) const
    {
        const auto found = m_Methods.find(core::string_ref(name));
        return found != m_Methods.end() ? found->second : nullptr;
    }

private:
    // The keys are references into the runtime's own strings, so nothing is copied for the many
    // methods that no message asks for.
    core::hash_map<core::string_ref, ScriptingMethodPtr> m_Methods; // the runtime keeps the names
};

// Returns the method if it may answer the message, or null if it is absent or doesn't fit. A
// message with a validator is left to it entirely; the others demand a method without parameters
// that is no coroutine, except that kScriptStart takes coroutines.
ScriptingMethodPtr CheckBuiltInMessage(uint32_t message, ScriptingMethodPtr method, ScriptingClassPtr scriptClass,
                                       const Object* context)
{
    const MessageSlot& slot = s_Messages[message];
    if (!method || slot.validator)
        return method ? slot.validator(method, scriptClass, context) : nullptr;

    const char* fault = nullptr;
    if (scripting_method_get_param_count(method) != 0)
        fault = "can not take parameters";
    else if (message != kScriptStart && ReturnsEnumerator(method))
        fault = "can not be a coroutine";
    if (!fault)
        return method;
    // Start is looked up for two messages. When it is a coroutine, kScriptPlainStart stays empty
    // without a word, because kScriptStart accepts the same method and nothing is wrong with the
    // script.
    if (message != kScriptPlainStart || scripting_method_get_param_count(method) != 0)
        LogErrorObject(Object::PointerToID(context), "Script error (%s): %s() %s.",
                       scripting_class_get_name(scriptClass), slot.name, fault);
    return nullptr;
}

/// Whether a script's parameter can take what the message brings: the native class, or one of its base classes.
bool AcceptsNativeArgument(ScriptingClassPtr parameterClass, const NativeTypeRecord& argumentType)
{
    // Types that don't descend from the native Object are plain values. They have to match
    // exactly, as there is no base class through which a script could receive them.
    const bool isValue = !argumentType.IsDerivedFrom(Object::GetClassType());
    for (; parameterClass; parameterClass = scripting_class_get_parent(parameterClass))
    {
        // The nearest class with a native counterpart decides, and the walk ends there. If a
        // message brings a type derived from Component, a parameter of class Component fits, while
        // one of a sibling type does not.
        if (const NativeTypeRecord* type = GetMonoManager()->FindNativeTypeForClass(parameterClass))
            return isValue ? type == &argumentType : argumentType.IsDerivedFrom(*type);
        if (isValue)
            return false;
    }
    return false;
}

/// Returns an empty text when the method can take the message.
core::string FindFaultOfEngineMessage(const MessageIdentifier& message, ScriptingMethodPtr method)
{
    const uint32_t parameterCount = scripting_method_get_param_count(method);
    // A method may always leave out the argument, whatever the message brings.
    if (parameterCount == 0)
        return {};
    if (parameterCount > 1)
        return "The message must have 0 or 1 parameters.";
    if (!message.HasParameter())
        return "The message may not have any parameters.";
    const NativeTypeRecord* argumentType = message.GetParameterType();
    if (!argumentType)
        return {}; // this build lacks the class, and so the message's sender

    const ScriptingTypePtr parameter = scripting_method_get_param(method, 0);
    const ScriptingClassPtr parameterClass = scripting_class_from_type(parameter);
    const char* scriptClassName = message.GetScriptParameterClassName();
    // Some messages name a script class for their argument. It is compared directly, before the
    // search for a native type.
    if (scriptClassName &&
        parameterClass == scripting_class_from_name("QuarnEngine.dll", "QuarnEngine", scriptClassName))
        return {};
    // A parameter of the scripting root class object can take whatever the message brings.
    if (parameterClass == GetCommonScriptingClasses().object)
        return {};
    if (scripting_type_is_byref(parameter))
    {
        const uint32_t attributes = trenox_type_get_attrs(parameter);
        // The in bit is tested first: attributes of 1 give "in", 2 gives "out" and 0 gives "ref".
        const char* keyword = attributes & kParameterIn ? "in" : attributes & kParameterOut ? "out" : "ref";
        return core::Format("%s keyword is not allowed in %s parameter.", keyword, argumentType->className);
    }
    // A message whose own type is kMonoObjectType puts no demand on the class of the parameter, so
    // one that got this far is accepted.
    if (argumentType == &GetValueType(kMonoObjectType) || AcceptsNativeArgument(parameterClass, *argumentType))
        return {};
    return core::Format("This message parameter has to be of type: %s", argumentType->className);
}

// The counterpart of CheckBuiltInMessage for the message handler's messages. A method that doesn't
// fit is logged with the reason and dropped, so that the engine never calls it with an argument it
// can't take.
ScriptingMethodPtr CheckEngineMessage(const MessageIdentifier& message, ScriptingMethodPtr method,
                                      ScriptingClassPtr scriptClass, const Object* context)
{
    if (!method)
        return nullptr;
    // Only a warning: the method still goes through the check below and is used if it fits.
    if (core::string_ref(message.GetName()) == "OnLevelWasLoaded")
        LogWarningObject(Object::PointerToID(context),
                         "%s was found on %s\nThis message has been deprecated and will be removed in a later version "
                         "of Quarn.\nAdd a delegate to SceneManager.sceneLoaded instead to get notifications after "
                         "scene loading has completed",
                         message.GetName(), scripting_class_get_name(scriptClass));
    const core::string fault = FindFaultOfEngineMessage(message, method);
    if (fault.empty())
        return method;
    LogErrorObject(Object::PointerToID(context), "Script error: %s\n%s\nThe message will be ignored.",
                   message.GetName(), fault.c_str());
    return nullptr;
}

// Fills the method array and the mask. The class must have passed Classify with a kind that has
// instances.
void FindMethods(MonoScriptCache& cache, const Object* context)
{
    static ProfilerMarker s_Marker("MonoScript.PopulateMethods", kProfilerScripts);
    ProfilerMarker::AutoSample sample(s_Marker);

    const MethodsByName methods(cache.scriptClass);
    const MessageHandler& handler = GetMessageHandler();
    const dynamic_array<MessageIdentifier*>& engineMessages = handler.GetMessages();
    // Message i of the handler sits at kScriptMessageCount + i. With 27 built-in messages, the
    // handler's message 3 is found at index 30.
    cache.methods.resize(kScriptMessageCount + engineMessages.size());
    for (uint32_t i = 0; i < kScriptMessageCount; ++i)
        if (s_Messages[i].name)
            cache.methods[i] = CheckBuiltInMessage(i, methods.Find(s_Messages[i].name), cache.scriptClass, context);
    for (uint32_t i = 0; i < engineMessages.size(); ++i)
        if (engineMessages[i]->HasOption(kMessageToScripts))
            cache.methods[kScriptMessageCount + i] = CheckEngineMessage(
                *engineMessages[i], methods.Find(engineMessages[i]->GetName()), cache.scriptClass, context);
    // The mask covers the messages at the front of the handler's list, one bit each: if index 30
    // holds a method, message 3 is implemented and bit 3, the value 8, is set. It has to run after
    // the loop above, whose results it reads.
    for (int32_t i = 0; i < handler.GetImplementedMaskMessageCount(); ++i)
        if (cache.methods[kScriptMessageCount + i])
            cache.implementedMessages |= 1U << (i % 32);
}
} // namespace

// The return type must be the enumerator class itself. A method that returns some class
// implementing it does not count as a coroutine.
bool ReturnsEnumerator(ScriptingMethodPtr method)
{
    const ScriptingTypePtr result = scripting_method_get_return_type(method);
    return result && scripting_class_from_type(result) == GetCommonScriptingClasses().enumerator;
}

// Replaces the whole row, name and validator. The number must be below kScriptMessageCount, and no
// lock is taken, so it has to happen before other threads describe classes.
void RegisterScriptMessage(uint32_t message, const char* name, ScriptMessageValidator validator)
{
    s_Messages[message] = {name, validator};
}

bool ValidateMethodParameters(ScriptingMethodPtr method, ScriptingClassPtr scriptClass,
                              std::initializer_list<ScriptingClassPtr> expected, const Object* context)
{
    const char* className = scripting_class_get_name(scriptClass);
    const char* methodName = scripting_method_get_name(method);
    // The count has to match before the loop below asks for parameters by index.
    if (scripting_method_get_param_count(method) != expected.size())
    {
        LogErrorObject(Object::PointerToID(context),
                       "Script error (%s): %s.\nThe function must have exactly %i parameters.\nThe function will be "
                       "ignored.",
                       className, methodName, int(expected.size()));
        return false;
    }

    bool isValid = true;
    core::string names(kMemTempAlloc);
    for (uint32_t i = 0; i < expected.size(); ++i)
    {
        const ScriptingClassPtr expectedClass = expected.begin()[i];
        const ScriptingClassPtr parameterClass = GetParameterClass(method, i);
        // The question is whether the expected class derives from the parameter's class, not the
        // reverse: a method may ask for something more general than it gets, but not for something
        // more special.
        isValid &= parameterClass == GetCommonScriptingClasses().object ||
                   scripting_class_is_subclass_of(expectedClass, parameterClass);
        // The loop goes on after a mismatch so that the message lists the full signature. Expected
        // classes A and B give "A and B".
        names += (i == 0 ? "" : " and ") + core::string(scripting_class_get_name(expectedClass));
    }
    if (!isValid)
        LogErrorObject(Object::PointerToID(context),
                       "Script error(%s): %s.\nThe function parameters have to be of type: %s.\nThe function will be "
                       "ignored.",
                       className, methodName, names.c_str());
    return isValid;
}

/// Returns null when nobody uses the class. The lock is held.
static MonoScriptCachePtr FindMonoScriptCache(ScriptingClassPtr scriptClass, int32_t executionOrder)
{
    if (!scriptClass) // damaged data may bring a script even before there is a manager
        return nullptr;
    // The manager holds only a weak reference. Once the last user has let go of the cache, lock()
    // yields null and the class is described anew.
    const MonoScriptCachePtr cache = GetMonoManager()->GetScriptCacheOfClass(scriptClass).lock();
    // An order of 0 means that the caller has no wish, so it must not overwrite one that an
    // earlier script has set.
    if (cache && executionOrder != 0)
        cache->executionOrder = executionOrder;
    return cache;
}

MonoScriptCachePtr GetOrCreateMonoScriptCache(ScriptingClassPtr scriptClass, const Object* context,
                                              int32_t executionOrder)
{
    {
        // The lock ends with this block and must not extend over the work below.
        Mutex::AutoLock lock(s_Mutex);
        if (const MonoScriptCachePtr cache = FindMonoScriptCache(scriptClass, executionOrder))
            return cache;
    }

    // Without the lock: attributes and the log run scripts, which may be waiting for another thread that comes here.
    const MonoScriptCachePtr cache = std::make_shared<MonoScriptCache>();
    cache->scriptClass = scriptClass;
    cache->kind = Classify(scriptClass);
    // Caches of unusable classes are neither stored nor announced. Each call builds another one,
    // with the kind as the reason and no methods. A null class ends here too, as
    // kScriptClassMissing.
    if (cache->kind < 0)
        return cache; // each user hears what is wrong with it
    FindMethods(*cache, context);
    cache->executionOrder = executionOrder != 0 ? executionOrder : GetDefaultExecutionOrder(scriptClass);

    // Another thread may have stored a cache for the class since the first look. Its cache wins
    // and the one built here is dropped, so that all users share a single one.
    Mutex::AutoLock lock(s_Mutex);
    if (const MonoScriptCachePtr quicker = FindMonoScriptCache(scriptClass, executionOrder))
        return quicker;
    // Listeners complete the cache before it is stored and while the lock is held. Other threads
    // that ask for the class therefore can't get it half filled.
    GlobalCallbacks::Get().scriptCacheCreated.Invoke(*cache);
    GetMonoManager()->GetScriptCacheOfClass(scriptClass) = cache;
    return cache;
}

// The name must not be null, but it may be empty and then reads "Unknown". Kinds from 0 upwards
// fall to the default case and give the empty text that means no error.
core::string GetScriptClassKindError(ScriptClassKind kind, const char* scriptName)
{
    const char* format;
    switch (kind)
    {
    case kScriptClassMissing:
        format = "The referenced script (%s) on this Behaviour is missing!";
        break;
    case kScriptClassGeneric:
        format = "The class named '%s' is generic. Generic MonoBehaviours are not supported!";
        break;
    case kScriptClassInterface:
        format = "The class named '%s' is an interface. The script can't be an interface!";
        break;
    case kScriptClassAbstract:
        format = "The class named '%s' is abstract. The script class can't be abstract!";
        break;
    case kScriptClassDoesNotExist:
        format = "The class named '%s' does not exist!";
        break;
    case kScriptClassNotDerived:
        format = "The class named '%s' is not derived from MonoBehaviour or ScriptableObject!";
        break;
    case kScriptClassNotInitialized:
        format = "The class named '%s' is not yet initialized!";
        break;
    default:
        return {};
    }
    return core::Format(format, *scriptName ? scriptName : "Unknown");
}
