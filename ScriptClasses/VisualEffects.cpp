/*
 * Ties the effect types to their script names and supplies the static methods by which the player
 * makes wrappers around its own pointers and delivers output events. An output event takes two
 * calls: the first lends out the effect's one cached attribute object, creating it if need be, and
 * the second hands that same object to the listener. The wrappers get their pointer through m_Ptr.
 */
#include "ScriptClasses/VisualEffects.h"

namespace QuarnEngine::VFX
{

static constexpr char kAssembly[] = "QuarnEngine.VFXModule.dll";

static const auto s_VisualEffectAsset =
    Class<VisualEffectAsset, Object>("QuarnEngine.VFX.VisualEffectAsset", kAssembly).ConstructedAtBirth();
static const auto s_VFXEventAttribute = Class<VFXEventAttribute>("QuarnEngine.VFX.VFXEventAttribute", kAssembly);
static const auto s_VFXSpawnerState =
    Class<VFXSpawnerState>("QuarnEngine.VFX.VFXSpawnerState", kAssembly)
        .StaticMethod("CreateSpawnerStateWrapper",
                      []
                      {
                          // New makes a complete state, so Dispose first gives up what it holds of
                          // its own. SetWrapValue then puts the player's pointer into m_Ptr; set
                          // without the Dispose, it would overwrite the wrapper's own pointer and
                          // lose it.
                          auto* const state = New<VFXSpawnerState>();
                          state->Dispose();
                          return state;
                      })
        .Method("SetWrapValue", [](VFXSpawnerState* self, void* state, void*) { self->m_Ptr = state; });
// Unlike the spawner state, this wrapper gets its pointer at once, so one call is enough.
static VFXExpressionValues* CreateExpressionValuesWrapper(void* values)
{
    auto* const wrapper = New<VFXExpressionValues>();
    wrapper->m_Ptr = values;
    return wrapper;
}
static const auto s_VFXExpressionValues =
    Class<VFXExpressionValues>("QuarnEngine.VFX.VFXExpressionValues", kAssembly)
        .StaticMethod("CreateExpressionValuesWrapper", &CreateExpressionValuesWrapper);
static const auto s_VFXSpawnerCallbacks =
    Class<VFXSpawnerCallbacks, ScriptableObject>("QuarnEngine.VFX.VFXSpawnerCallbacks", kAssembly);
static const auto s_VisualEffect =
    Class<VisualEffect, Behaviour>("QuarnEngine.VFX.VisualEffect", kAssembly)
        .ConstructedAtBirth()
        .Field("cachedEventAttribute", &VisualEffect::cachedEventAttribute, 0)
        .StaticMethod("InvokeGetCachedEventAttributeForOutputEvent_Internal",
                      [](VisualEffect* source) -> VFXEventAttribute*
                      {
                          // Without a listener the player gets null, and no attribute object is
                          // made for an event that nobody hears.
                          if (!source->outputEventReceived)
                              return nullptr;
                          // Made at the first event that has a listener, then used again for each
                          // later one. A listener that wants to keep values must copy them, since
                          // the next event gets the same object.
                          if (!source->cachedEventAttribute)
                              source->cachedEventAttribute = New<VFXEventAttribute>(source->GetAsset());
                          return source->cachedEventAttribute;
                      })
        .StaticMethod("InvokeOutputEventReceived_Internal",
                      [](VisualEffect* source, int32_t name)
                      {
                          // Checked again, as the listener may have been removed since the
                          // attribute was asked for; calling an empty std::function would throw.
                          if (source->outputEventReceived)
                              source->outputEventReceived(source, name, source->cachedEventAttribute);
                      });

void VisualEffect::GetSpawnSystemInfo(std::string_view name, VFXSpawnerState* state)
{
    // Writes into the state that the caller brings, so one object can serve many calls. It must
    // not be null, since m_Ptr is read from it here. The engine gets the name as a number and the
    // bare pointer, not the wrapper.
    CallEngine<"QuarnEngine.VFX.VisualEffect::GetSpawnSystemInfo">(this, Shader::PropertyToID(name), state->m_Ptr);
}

} // namespace QuarnEngine::VFX
