#include "Host/ScriptingRuntime/Renderers.h"

namespace QuarnEngine
{

namespace
{

constexpr const char* kAssembly = "QuarnEngine.CoreModule.dll";

const auto s_Renderer = Class<Renderer, Component>("QuarnEngine.Renderer", kAssembly).ConstructedAtBirth();
const auto s_MeshRenderer = Class<MeshRenderer, Renderer>("QuarnEngine.MeshRenderer", kAssembly).ConstructedAtBirth();
const auto s_MeshFilter = Class<MeshFilter, Component>("QuarnEngine.MeshFilter", kAssembly).ConstructedAtBirth();

} // namespace

} // namespace QuarnEngine
