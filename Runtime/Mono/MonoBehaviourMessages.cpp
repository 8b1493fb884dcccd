/*
 * Passes engine messages on to the methods of scripts. CanHandleMessage tells whether a script has
 * a method for a message. HandleMessage looks up the same method, checks that the behaviour may
 * run, turns the native argument into a managed one and invokes the method. If the method returns
 * an enumerator, it goes on as a coroutine.
 */
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/PhysicsScenes.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingWrappers.h"

// Messages of the engine that scripts answer.

uint32_t MonoBehaviour::GetImplementedMessageMask()
{
    // The cache is read only for a host with an instance; without one the mask is 0 and claims no
    // message.
    return m_Host.HasInstance() ? m_Host.GetCache()->implementedMessages : 0;
}

bool MonoBehaviour::CanHandleMessage(Object* receiver, int32_t messageID, MessageArgument&)
{
    const ScriptHost& host = static_cast<MonoBehaviour*>(receiver)->m_Host;
    // Engine messages lie behind the script messages in the host's method table, hence the offset:
    // with 70 script messages, ID 3 would be entry 73. HandleMessage must use the same offset.
    return host.HasInstance() && host.GetMethod(kScriptMessageCount + messageID);
}

/// The parameter of the script's method may be of a narrower class than the object that the message brings.
static bool FitsParameter(ScriptingMethodPtr method, ScriptingObjectPtr object, int32_t contextInstanceID)
{
    // Null fits any parameter, and a method without parameters receives no object that could be
    // wrong.
    if (!object || scripting_method_get_param_count(method) == 0)
        return true;
    const ScriptingClassPtr expected = scripting_class_from_type(scripting_method_get_param(method, 0));
    const ScriptingClassPtr actual = scripting_object_get_class(object);
    // A parameter type that yields no class is let through. Otherwise a method that declares a
    // base class accepts a derived object, while the reverse is logged and the call is dropped.
    if (!expected || scripting_class_is_subclass_of(actual, expected))
        return true;
    LogErrorObject(contextInstanceID, "%s couldn't be called because the expected parameter %s doesn't match %s.",
                   scripting_method_get_name(method), scripting_class_get_name(expected),
                   scripting_class_get_name(actual));
    return false;
}

static void AddArgument(ScriptingInvocation& invocation, const MessageArgument& argument)
{
    if (!argument.type)
        return;
    switch (argument.type->persistentTypeID)
    {
    case kIntType:
        invocation.AddInt(argument.Get<int32_t>());
        break;
    case kFloatType:
        invocation.AddFloat(argument.Get<float>());
        break;
    case kBoolType:
        invocation.AddBoolean(argument.Get<bool>());
        break;
    // Script objects travel in a field of their own; the other cases read the value through Get.
    case kMonoObjectType:
        invocation.AddObject(argument.scriptObject);
        break;
    case kCollisionType:
        invocation.AddObject(argument.Get<ScriptingObjectPtr>());
        break;
    // Unlike a 3D collision, which arrives as a managed object, this one is a native pair that the
    // physics module must convert. Without the module null is added, so the argument count stays
    // the same.
    case kCollision2DType:
    {
        Physics2DModuleInterface* physics = GetPhysics2DModuleInterface();
        invocation.AddObject(physics ? physics->ConvertCollision2DForScript(*argument.Get<const CollisionPair2D*>())
                                     : nullptr);
        break;
    }
    // Whatever has no case above is read as an Object pointer, so a new argument type that isn't
    // an Object needs its own case.
    default:
        invocation.AddObject(GetOrCreateScriptingWrapper(argument.Get<Object*>()));
    }
}

void MonoBehaviour::HandleMessage(Object* receiver, int32_t messageID, MessageArgument& argument)
{
    MonoBehaviour& behaviour = *static_cast<MonoBehaviour*>(receiver);
    const ScriptingMethodPtr method = behaviour.m_Host.GetMethod(kScriptMessageCount + messageID);
    if (!method || !behaviour.m_Host.HasInstance() || !behaviour.CanRun())
        return;
    if (!behaviour.GetEnabled() &&
        GetMessageHandler().GetMessageByID(messageID).HasOption(kMessageSkipsDisabledBehaviours))
        return;
    // Kept in a local because the script may destroy the behaviour during the call, and the ID is
    // needed afterwards.
    const int32_t instanceID = behaviour.GetInstanceID();
    if (argument.type == &GetValueType(kMonoObjectType) && !FitsParameter(method, argument.scriptObject, instanceID))
        return;

    ScriptingInvocation invocation(behaviour.m_Host.GetInstance(), method);
    invocation.contextInstanceID = instanceID;
    AddArgument(invocation, argument);
    // The script may have declared its method without the parameter, though AddArgument has added
    // one.
    invocation.AdjustCountToMethod(method);
    const ScriptingObjectPtr result = invocation.Invoke();
    // The behaviour may be gone by now. The saved ID must still lead to the receiver, which is
    // only compared as a pointer, before a coroutine is started on it.
    if (result && ReturnsEnumerator(method) && Object::FindLoaded(instanceID) == receiver)
        TryCreateAndRunCoroutine(behaviour, result, method);
}
