#include "Tests/Support/SceneObjects.h"

#include "GameData/Mesh.h"
#include "GameData/Texture.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

template <class T>
static T& MakeStored(const GameData::StoredObject& stored)
{
    T& object = *MakeObject<T>();
    ReadStored(object, stored);
    object.AwakeFromLoad(kAwakeFromFile);
    return object;
}

Mesh& MakeMesh(const GameData::MeshDescription& description)
{
    return MakeStored<Mesh>(GameData::Mesh(description));
}

Texture2D& MakeTexture(const GameData::Texture2DDescription& description)
{
    return MakeStored<Texture2D>(GameData::Texture2D(description));
}

MeshRenderer& AddMeshObject(Mesh& mesh, const Material& material, const Vector3f& position, const Vector3f& size)
{
    GameObject& object = GameObjectSystem::MakeGameObject("shape", position);
    object.GetTransform()->SetLocalScale(size);
    MeshRenderer& renderer = GameObjectSystem::Add<MeshRenderer>(object);
    GameObjectSystem::Add<MeshFilter>(object).SetSharedMesh(&mesh);
    renderer.SetMaterial(material.GetInstanceID(), 0);
    return renderer;
}

void SwitchForAMoment(std::span<GameObject* const> objects)
{
    for (GameObject* const object : objects)
    {
        const bool isActive = object->IsSelfActive();
        object->SetActive(!isActive);
        object->SetActive(isActive);
    }
}

bool AskOfClones(std::span<GameObject* const> originals, const std::function<bool()>& question)
{
    std::vector<Object*> clones;
    for (GameObject* const original : originals)
        clones.push_back(CloneObject(*original));
    for (GameObject* const original : originals)
        original->SetActive(false);
    const bool answer = question();
    for (Object* const clone : clones)
        DestroyObjectHighLevel(clone);
    return answer;
}
