#include "Host/ScriptClasses/VisualEffects.h"

namespace QuarnEngine::VFX
{

static constexpr char kAssembly[] = "QuarnEngine.VFXModule.dll";

static const auto s_VisualEffectAsset =
    Class<VisualEffectAsset, Object>("QuarnEngine.VFX.VisualEffectAsset", kAssembly).ConstructedAtBirth();
static const auto s_VFXEventAttribute = Class<VFXEventAttribute>("QuarnEngine.VFX.VFXEventAttribute", kAssembly);
static const auto s_VisualEffect =
    Class<VisualEffect, Behaviour>("QuarnEngine.VFX.VisualEffect", kAssembly)
        .ConstructedAtBirth()
        .Field("cachedEventAttribute", &VisualEffect::cachedEventAttribute, 0)
        .StaticMethod("InvokeGetCachedEventAttributeForOutputEvent_Internal",
                      [](VisualEffect* source) -> VFXEventAttribute*
                      {
                          if (!source->outputEventReceived)
                              return nullptr;
                          if (!source->cachedEventAttribute)
                              source->cachedEventAttribute = New<VFXEventAttribute>(source->GetAsset());
                          return source->cachedEventAttribute;
                      })
        .StaticMethod("InvokeOutputEventReceived_Internal",
                      [](VisualEffect* source, int32_t name)
                      {
                          if (source->outputEventReceived)
                              source->outputEventReceived(source, name, source->cachedEventAttribute);
                      });

} // namespace QuarnEngine::VFX
