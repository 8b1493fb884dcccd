#include "Tests/Support/RenderingSystem.h"

#include "GameData/Managers.h"
#include "GameData/SceneComponents.h"
#include "Runtime/Camera/Blits/BlitMaterials.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingManagers.h"
#include "Tests/Support/StoredObjects.h"

template <class T>
static void AddManager(ManagerSlot slot, const GameData::StoredObject& stored)
{
    T* manager = MakeObject<T>();
    ReadStored(*manager, stored);
    SetManagerPtrInContext(slot, manager);
}

void RenderingSystem::DestroyGameObjects()
{
    dynamic_array<int32_t> gameObjectIDs;
    Object::FindAllDerivedObjectIDs(GameObject::GetClassType(), gameObjectIDs, true);
    for (const int32_t gameObjectID : gameObjectIDs)
        DestroyObjectHighLevel(Object::FindLoaded(gameObjectID));
}

void InitializeRenderingManagers()
{
    AddManager<PlayerSettings>(kPlayerSettings, GameData::DefaultPlayerSettings());
    AddManager<GraphicsSettings>(kGraphicsSettings, GameData::DefaultGraphicsSettings());
    AddManager<QualitySettings>(kQualitySettings, GameData::DefaultQualitySettings());
    SetManagerPtrInContext(kBuildSettings, MakeObject<BuildSettings>());
    AddManager<RenderSettings>(kRenderSettings, GameData::RenderSettings());
    InitializeBuiltinTextures();
    RenderBufferManager::Initialize();
    SetManagerPtrInContext(kShaderNameRegistry, MakeObject<ShaderNameRegistry>());
    AddEngineShader("BlitCopy");
}

void CleanupRenderingManagers()
{
    SetManagerPtrInContext(kShaderNameRegistry, nullptr);
    ReleaseBlitResources();
    Shader::ReleaseErrorRuntimeShader();
    ResetBuiltinTextures();
    RenderBufferManager::Shutdown();
}

RenderingSystem::RenderingSystem(int width, int height) : screen(width, height), window(width, height)
{
    SetScreenManager(&screen);
    InitializeRenderingManagers();
    window.StandForWindow();
}

RenderingSystem::~RenderingSystem()
{
    DestroyGameObjects();
    DestroyAllObjects();
    CleanupRenderingManagers();
    SetScreenManager(nullptr);
}

void RenderingSystem::LoadScene(const GameData::SerializedFile& scene)
{
    folder.Write("level0", scene.Bytes());
    if (!GameObjectSystem::LoadScene("level0"))
        throw std::runtime_error("The scene cannot be loaded");
}

void RenderingSystem::RenderFrame()
{
    GetRenderManager().RenderOffscreenCameras();
    GetRenderManager().RenderCameras(0);
}
