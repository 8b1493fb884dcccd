#include "ScriptClasses/RenderTextures.h"
#include "ScriptClasses/Script.h"

using namespace QuarnEngine;

namespace
{
constexpr char kCoreModule[] = "QuarnEngine.CoreModule.dll";

struct ImageEffectAfterScale : System::Attribute
{
};

/// Has the methods that cameras, the immediate-mode GUI and the sound call.
struct Painter : MonoBehaviour
{
    void OnRenderObject() { ++renderedObjects; }
    void OnRenderImage(RenderTexture* source, RenderTexture* destination) { ++renderedImages; }
    void OnGUI() {}
    void OnAudioFilterRead(System::Array<float>* samples, int32_t channels) {}

    int32_t renderedObjects = 0;
    int32_t renderedImages = 0;
};

const Class<ImageEffectAfterScale, System::Attribute> s_ImageEffectAfterScale("QuarnEngine.ImageEffectAfterScale",
                                                                              kCoreModule);
const auto s_Painter = Class<Painter, MonoBehaviour>("Game.Painter")
                           .Field("renderedObjects", &Painter::renderedObjects)
                           .Field("renderedImages", &Painter::renderedImages)
                           .Method("OnRenderImage", &Painter::OnRenderImage)
                           .With<ImageEffectAfterScale>();
} // namespace
