#include "Samples/Scripts/Lake.h"

namespace Lanterns
{
IEnumerator* Lake::LetLanternsGo()
{
    constexpr int32_t kCount = 60;
    int32_t missing = 0;
    // Visual effects need a graphics card with compute shaders.
    if (CallEngine<"QuarnEngine.SystemInfo::SupportsComputeShaders", bool>())
    {
        for (VFX::VisualEffect* each : {lanterns, mirrored})
        {
            each->SetAsset(effect);
            each->SetPaused(true);
        }
        for (int frame = 0; frame < 2; ++frame) // wait until the effects are drawn
            co_yield nullptr;
        for (VFX::VisualEffect* each : {lanterns, mirrored})
            each->Simulate(1 / 60.0F, kCount);
        co_yield nullptr;
        missing = kCount - lanterns->GetAliveParticleCount();
    }
    Tell("Lanterns are let go over a lake. %d are missing.", missing);
    co_yield nullptr;
    TakePicture("the lanterns");
    co_yield New<WaitForSeconds>(0.1F);
}

static const auto s_Lake = Class<Lake, MonoBehaviour>("Lanterns.Lake")
                               .Field("effect", &Lake::effect)
                               .Field("lanterns", &Lake::lanterns)
                               .Field("mirrored", &Lake::mirrored);
} // namespace Lanterns
