#include "ScriptClasses/WebCamTexture.h"

namespace QuarnEngine
{

static constexpr char kAssembly[] = "QuarnEngine.AudioModule.dll";
static const auto s_WebCamDevice = Class<WebCamDevice>("QuarnEngine.WebCamDevice", kAssembly);
static const auto s_WebCamTexture =
    Class<WebCamTexture, Texture>("QuarnEngine.WebCamTexture", kAssembly).ConstructedAtBirth();

} // namespace QuarnEngine
