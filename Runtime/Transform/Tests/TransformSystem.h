#pragma once

#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/GameObjectSystem.h"

/// Game objects that are made from code, in an active scene.
struct TransformSystem : GameObjectSystem
{
    TransformSystem() { GetSceneManager().SetActiveScene(&scene); }

    static Transform& Add(const char* name = "", Transform* parent = nullptr)
    {
        GameObject& gameObject = *MakeObject<GameObject>();
        gameObject.Reset();
        gameObject.SetName(name);
        Transform& transform = *MakeObject<Transform>();
        transform.Reset();
        gameObject.AppendComponent(transform);
        gameObject.Activate();
        if (parent)
            transform.SetParent(parent, Transform::kKeepLocalPose);
        return transform;
    }

    RuntimeScene& scene = *MakeScene();

private:
    static RuntimeScene* MakeScene()
    {
        RuntimeScene* made = GetSceneManager().CreateScene(0);
        made->SetLoadingState(kSceneLoaded);
        return made;
    }
};
