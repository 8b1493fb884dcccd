#include "ScriptClasses/Renderers.h"

namespace QuarnEngine
{

namespace
{

constexpr const char* kAssembly = "QuarnEngine.CoreModule.dll";

const auto s_Renderer = Class<Renderer, Component>("QuarnEngine.Renderer", kAssembly).ConstructedAtBirth();
const auto s_MeshRenderer = Class<MeshRenderer, Renderer>("QuarnEngine.MeshRenderer", kAssembly).ConstructedAtBirth();
const auto s_SkinnedMeshRenderer =
    Class<SkinnedMeshRenderer, Renderer>("QuarnEngine.SkinnedMeshRenderer", kAssembly).ConstructedAtBirth();
const auto s_LineRenderer = Class<LineRenderer, Renderer>("QuarnEngine.LineRenderer", kAssembly).ConstructedAtBirth();
const auto s_TrailRenderer =
    Class<TrailRenderer, Renderer>("QuarnEngine.TrailRenderer", kAssembly).ConstructedAtBirth();
const auto s_LOD = Class<LOD>("QuarnEngine.LOD", kAssembly)
                       .Field("screenRelativeTransitionHeight", &LOD::screenRelativeTransitionHeight)
                       .Field("fadeTransitionWidth", &LOD::fadeTransitionWidth)
                       .Field("renderers", &LOD::renderers);
const auto s_LODGroup = Class<LODGroup, Component>("QuarnEngine.LODGroup", kAssembly).ConstructedAtBirth();
const auto s_BillboardAsset = Class<BillboardAsset, Object>("QuarnEngine.BillboardAsset", kAssembly);
const auto s_BillboardRenderer =
    Class<BillboardRenderer, Renderer>("QuarnEngine.BillboardRenderer", kAssembly).ConstructedAtBirth();
const auto s_MeshFilter = Class<MeshFilter, Component>("QuarnEngine.MeshFilter", kAssembly).ConstructedAtBirth();

} // namespace

} // namespace QuarnEngine
