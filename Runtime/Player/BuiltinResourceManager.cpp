#include "Runtime/Player/BuiltinResourceManager.h"

#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/PersistentManager.h"

#include <algorithm>
#include <cstring>

namespace
{
constexpr char kResourceFile[] = "Library/quarn default resources";

enum ResourceClassID : int32_t
{
    kMaterial = 21,
    kTexture2D = 28,
    kMesh = 43,
    kShader = 48,
    kComputeShader = 72,
    kMonoBehaviour = 114,
    kMonoScript = 115,
    kFont = 128,
};

/// Their places in the resource file.
constexpr struct
{
    const char* name;
    ResourceClassID classID;
    int64_t pathID;
} kResources[] = {
    {"Internal-ErrorShader.shader", kShader, 17},
    {"Internal-Clear.shader", kShader, 68},
    {"Internal-Colored.shader", kShader, 69},
    {"Internal-Loading.shader", kShader, 70},
    {"Internal-Skinning.compute", kComputeShader, 300},
    {"Internal-BlendShape.compute", kComputeShader, 301},
    {"Internal-VT-TranslationTableReplace.compute", kComputeShader, 400},
    {"Internal-VT-TranslationTableUpsample.compute", kComputeShader, 401},
    {"Internal-CreateFoveatedShadingRateTextureArray.compute", kComputeShader, 600},
    {"Internal-CreateFoveatedShadingRateTextureNoArray.compute", kComputeShader, 601},
    {"Soft.psd", kTexture2D, 10001},
    {"LegacyRuntime.ttf", kMaterial, 10100},
    {"Font.shader", kShader, 10101},
    {"LegacyRuntime.ttf", kFont, 10102},
    {"LegacyRuntime.ttf", kTexture2D, 10103},
    {"Sphere.fbx", kMesh, 10200},
    {"Cube.fbx", kMesh, 10202},
    {"Cylinder.fbx", kMesh, 10203},
    {"Plane.fbx", kMesh, 10204},
    {"Capsule.fbx", kMesh, 10205},
    {"New-Cylinder.fbx", kMesh, 10206},
    {"New-Sphere.fbx", kMesh, 10207},
    {"New-Capsule.fbx", kMesh, 10208},
    {"New-Plane.fbx", kMesh, 10209},
    {"Quad.fbx", kMesh, 10210},
    {"icosphere.fbx", kMesh, 10211},
    {"icosahedron.fbx", kMesh, 10212},
    {"pyramid.fbx", kMesh, 10213},
    {"GameSkin/GameSkin.guiskin", kMonoBehaviour, 11000},
    {"GameSkin/box.png", kTexture2D, 11001},
    {"GameSkin/button active.png", kTexture2D, 11002},
    {"GameSkin/button hover.png", kTexture2D, 11003},
    {"GameSkin/button on hover.png", kTexture2D, 11004},
    {"GameSkin/button on.png", kTexture2D, 11005},
    {"GameSkin/button.png", kTexture2D, 11006},
    {"GameSkin/horizontal scrollbar thumb.png", kTexture2D, 11007},
    {"GameSkin/horizontal scrollbar.png", kTexture2D, 11008},
    {"GameSkin/horizontalslider.png", kTexture2D, 11009},
    {"GameSkin/slider thumb active.png", kTexture2D, 11010},
    {"GameSkin/slider thumb.png", kTexture2D, 11011},
    {"GameSkin/slidert humb hover.png", kTexture2D, 11012}, // so the file spells it
    {"GameSkin/toggle active.png", kTexture2D, 11013},
    {"GameSkin/toggle hover.png", kTexture2D, 11014},
    {"GameSkin/toggle on hover.png", kTexture2D, 11015},
    {"GameSkin/toggle on.png", kTexture2D, 11016},
    {"GameSkin/toggle on active.png", kTexture2D, 11017},
    {"GameSkin/toggle.png", kTexture2D, 11018},
    {"GameSkin/vertical scrollbar thumb.png", kTexture2D, 11019},
    {"GameSkin/vertical scrollbar.png", kTexture2D, 11020},
    {"GameSkin/verticalslider.png", kTexture2D, 11021},
    {"GameSkin/window on.png", kTexture2D, 11022},
    {"GameSkin/window.png", kTexture2D, 11023},
    {"GameSkin/textfield.png", kTexture2D, 11024},
    {"GameSkin/textfield on.png", kTexture2D, 11025},
    {"GameSkin/textfield hover.png", kTexture2D, 11026},
    {"TemplateAsset", kMonoScript, 11993},
    {"VisualTreeAsset", kMonoScript, 11995},
    {"StyleSheet", kMonoScript, 11998},
    {"GUISkin", kMonoScript, 12001},
    {"Tile", kMonoScript, 13312},
    {"TileBase", kMonoScript, 13313},
    {"VR/QuarnSplash-HolographicTrackingLoss.png", kTexture2D, 15000},
    {"TextSettings", kMonoScript, 19000},
    {"FontAsset", kMonoScript, 19001},
    {"SpriteAsset", kMonoScript, 19002},
    {"TextColorGradient", kMonoScript, 19003},
    {"TextStyleSheet", kMonoScript, 19004},
    {"VectorImage", kMonoScript, 19100},
    {"PanelSettings", kMonoScript, 19101},
    {"UIDocument", kMonoScript, 19102},
    {"PanelTextSettings", kMonoScript, 19103},
    {"ThemeStyleSheet", kMonoScript, 19202},
};

LazyStaticObject<BuiltinResourceManager> s_Manager(kMemManager, "Managers", "BuiltinResourceManager");
} // namespace

BuiltinResourceManager& GetBuiltinResourceManager()
{
    return s_Manager.Get();
}

bool BuiltinResourceManager::IsBefore(const Resource& a, const Resource& b)
{
    const int order = strcmp(a.name, b.name);
    return order != 0 ? order < 0 : a.classID < b.classID;
}

void BuiltinResourceManager::RegisterResources()
{
    m_Resources.clear();
    for (const auto& [name, classID, pathID] : kResources)
        m_Resources.push_back(
            {name, classID, GetPersistentManager()->GetInstanceIDFromPathAndFileID(kResourceFile, pathID)});
    std::sort(m_Resources.begin(), m_Resources.end(), &IsBefore);
    m_TableComplete = true;
}

void BuiltinResourceManager::DestroyLoadedResources()
{
    for (const Resource& resource : m_Resources)
        DeleteObjectInternal(Object::FindLoaded(resource.instanceID));
    m_Resources.clear();
}

int32_t BuiltinResourceManager::FindInstanceID(const NativeTypeRecord& type, core::string_ref name) const
{
    const core::string key(name, kMemTempAlloc);
    const Resource wanted = {key.c_str(), type.persistentTypeID, 0};
    const Resource* found = std::lower_bound(m_Resources.begin(), m_Resources.end(), wanted, &IsBefore);
    return found != m_Resources.end() && !IsBefore(wanted, *found) ? found->instanceID : 0;
}

Object* BuiltinResourceManager::GetResource(const NativeTypeRecord& type, core::string_ref name) const
{
    if (!m_TableComplete && name != "Soft.psd" && name != "Default-Material.mat")
        return nullptr;
    const int32_t instanceID = FindInstanceID(type, name);
    Object* object = instanceID ? Object::IDToPointer(instanceID) : nullptr;
    if (object && object->IsDerivedFrom(type))
        return object;
    LogError("The resource %s could not be loaded from the resource file!", core::string(name).c_str());
    return nullptr;
}
