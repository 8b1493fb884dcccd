/*
 * Connects the managed classes VFXExpressionValues and VFXSpawnerState to their native
 * counterparts. Calls on values find an index by name and read the store that the values refer to;
 * calls on states read and write the native state directly. Failures are handed back through an
 * exception pointer while the native function returns normally, so its result must be valid even
 * then. BindVFXSpawnerCalls registers both groups.
 */
#include "Modules/VFX/Spawners/VFXSpawnerState.h"
#include "Modules/VFX/VFXCalls.h"
#include "Modules/VFX/Values/VFXExpressionValues.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Mono/ScriptingClassTable.h"

// Joined with the name of a method by the concatenation of string literals, so the trailing colons
// are needed.
#define VALUES "QuarnEngine.VFX.VFXExpressionValues::"
#define STATE "QuarnEngine.VFX.VFXSpawnerState::"

namespace
{
// --- Values: types are not compared ---

using Values = NativeReceiver<VFXExpressionValues>;

template <class T>
void Get(Values self, FastPropertyName name, T& result, ScriptingExceptionPtr* exception)
{
    // The size is given in words of 32 bits: a Vector3f has 12 / 4 = 3, a Matrix4x4f 16. A bool is
    // set apart because 1 / 4 would give 0. If the name isn't found, the result is left untouched.
    const uint32_t index =
        self->FindValueIndex(name, std::is_same_v<T, bool> ? 1 : uint32_t(sizeof(T) / sizeof(uint32_t)));
    if (index != kVFXNoIndex)
        result = self->GetValues()->Get<T>(index);
    else
        *exception = CreateArgumentException("Unable to retrieve value for : %s", name.GetName());
}
template <class T>
T GetNumber(Values self, FastPropertyName name, ScriptingExceptionPtr* exception)
{
    // Starts as zero or false, which is what is returned along with an exception.
    T result = {};
    Get<T>(self, name, result, exception);
    return result;
}
ScriptingObjectPtr GetObject(Values self, FastPropertyName name, ScriptingExceptionPtr* exception)
{
    // An object takes one word, which holds its instance ID.
    const uint32_t index = self->FindValueIndex(name, 1);
    if (index == kVFXNoIndex)
    {
        *exception = CreateArgumentException("Unable to retrieve value for : %s", name.GetName());
        return nullptr;
    }
    // An ID that leads to no object gives null without an exception, unlike a name that isn't
    // found.
    Object* const object = PPtr<Object>(self->GetValues()->GetObjectInstanceID(index));
    return object ? GetOrCreateScriptingWrapper(object) : nullptr;
}

/// A curve or a gradient.
template <class T, const T* (VFXExpressionValues::*kFind)(FastPropertyName) const>
void Copy(const char* kind, Values self, FastPropertyName name, T* destination, ScriptingExceptionPtr* exception)
{
    // The null test comes first, before anything is looked up. On success the script's own object
    // is overwritten with a copy, so later changes to it don't reach the values of the effect.
    if (!destination)
        *exception = CreateArgumentException("%s is null", kind);
    else if (const T* found = ((*self).*kFind)(name))
        *destination = *found;
    else
        *exception = CreateArgumentException("Unable to retrieve %s value for : %s", kind, name.GetName());
}

void BindValues()
{
    BindInternalCall<&GetNumber<bool>>(VALUES "GetBool");
    BindInternalCall<&GetNumber<int32_t>>(VALUES "GetInt");
    BindInternalCall<&GetNumber<uint32_t>>(VALUES "GetUInt");
    BindInternalCall<&GetNumber<float>>(VALUES "GetFloat");
    // Vectors and matrices are bound to Get itself, which writes them through a reference, while
    // the numbers above are returned.
    BindInternalCall<&Get<Vector2f>>(VALUES "GetVector2_Injected");
    BindInternalCall<&Get<Vector3f>>(VALUES "GetVector3_Injected");
    BindInternalCall<&Get<Vector4f>>(VALUES "GetVector4_Injected");
    BindInternalCall<&Get<Matrix4x4f>>(VALUES "GetMatrix4x4_Injected");
    // One function serves textures and meshes, since both are objects found by ID and their type
    // isn't compared.
    BindInternalCall<&GetObject>(VALUES "GetTexture");
    BindInternalCall<&GetObject>(VALUES "GetMesh");
    // The lambda only supplies Copy with the finder and the word for its messages.
    BindInternalCall(
        VALUES "Internal_GetAnimationCurveFromScript",
        [](Values self, FastPropertyName name, Held<AnimationCurve> curve, ScriptingExceptionPtr* exception) {
            Copy<AnimationCurve, &VFXExpressionValues::FindAnimationCurve>("AnimationCurve", self, name, curve,
                                                                           exception);
        });
    BindInternalCall(
        VALUES "Internal_GetGradientFromScript",
        [](Values self, FastPropertyName name, Held<Gradient> gradient, ScriptingExceptionPtr* exception)
        { Copy<Gradient, &VFXExpressionValues::FindGradient>("Gradient", self, name, gradient, exception); });
}

// --- States ---

using State = NativeReceiver<VFXSpawnerState>;

struct EventAttributeClass
{
    void Find()
    {
        eventAttribute = FindScriptingClassOrError("QuarnEngine.VFXModule.dll", "QuarnEngine.VFX", "VFXEventAttribute");
    }
    ScriptingClassPtr eventAttribute;
};

/// An object of its own each time. It keeps the attribute, which has no values once the spawner has gone.
ScriptingObjectPtr GetEventAttribute(State self)
{
    // If the managed class wasn't found, the script gets null and no exception.
    const ScriptingClassPtr scriptClass = ScriptingClassTable<EventAttributeClass>::Get().eventAttribute;
    if (!scriptClass)
        return nullptr;
    const ScriptingObjectPtr holder = scripting_object_new(scriptClass);
    // Counted for the new object before it takes the pointer, so the attribute outlives a state
    // that is destroyed first.
    self->GetEventAttribute().AddRef();
    GetScriptingObjectData<VFXEventAttribute*>(holder) = &self->GetEventAttribute();
    return holder;
}

void BindStates()
{
    // For states that scripts create themselves; those of spawners are wrapped by the callback
    // task.
    BindInternalCall(STATE "Internal_Create",
                     [] { return NewWithLabel<VFXSpawnerState>(kMemDefault, 0U, kMemDefault); });
    // The label has to be the one used by Internal_Create above.
    BindInternalCall(STATE "Internal_Destroy", [](VFXSpawnerState* state) { DeleteWithLabel(state, kMemDefault); });
    BindInternalCall(STATE "get_newLoop", [](State self) { return self->IsNewLoop(); });
    BindInternalCall(STATE "get_loopState", [](State self) { return self->GetLoopState(); });
    BindInternalCall(STATE "set_loopState", [](State self, VFXSpawnerLoopState state) { self->SetLoopState(state); });
    BindInternalCall(STATE "get_spawnCount", [](State self) { return self->GetSpawnCount(); });
    BindInternalCall(STATE "set_spawnCount", [](State self, float count) { self->SetSpawnCount(count); });
    BindInternalCall<&GetEventAttribute>(STATE "Internal_GetVFXEventAttribute");
// Binds a getter and a setter for one field; the getter converts to the type that the managed side
// expects. The last semicolon is left to the place of use, and a field may be a path such as
// settings.loopCount.
#define BIND_FIELD(type, name, field)                                                                                  \
    BindInternalCall(STATE "get_" name, [](State self) { return type(self->field); });                                 \
    BindInternalCall(STATE "set_" name, [](State self, type value) { self->field = value; })
    BIND_FIELD(float, "deltaTime", deltaTime);
    BIND_FIELD(float, "totalTime", totalTime);
    BIND_FIELD(int32_t, "loopIndex", loopIndex);
    BIND_FIELD(int32_t, "loopCount", settings.loopCount);
    BIND_FIELD(float, "loopDuration", settings.loopDuration);
    BIND_FIELD(float, "delayBeforeLoop", settings.delayBeforeLoop);
    BIND_FIELD(float, "delayAfterLoop", settings.delayAfterLoop);
#undef BIND_FIELD
}
} // namespace

void BindVFXSpawnerCalls()
{
    BindValues();
    BindStates();
}
