#pragma once

#include "Modules/Animation/Avatar/HumanDescription.h"
#include "Modules/Animation/Retargeting/Tests/Figure.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/GameObjectSystem.h"

/// Game objects that are built like a human. For fixtures that have a GameObjectSystem.
struct People
{
    static GameObject& MakeChild(GameObject& parent, const char* name, const Vector3f& position = Vector3f::kZero)
    {
        GameObject& child = GameObjectSystem::MakeGameObject(name, position);
        child.GetTransform()->SetParent(parent.GetTransform());
        return child;
    }

    /// A figure below "Person/Rig", with "bone " before the names of its bones, and what describes it.
    static GameObject& MakePerson(HumanDescription& description)
    {
        description.m_SkeletonHasParents = false;
        GameObject& person = GameObjectSystem::MakeGameObject("Person", Vector3f::kZero);
        GameObject* objects[kHumanBoneCount];
        GameObject& rig = MakeChild(person, "Rig");
        for (int32_t bone = 0; bone < kHumanBoneCount; ++bone)
        {
            const core::string name = core::string("bone ") + BodyBoneName(bone);
            const Float4 place = Figure::GetPlace(bone);
            const int32_t parent = BoneParent(bone);
            objects[bone] =
                &MakeChild(parent == -1 ? rig : *objects[parent], name.c_str(), Vector3f(place[0], place[1], place[2]));
            description.m_Human.push_back({name, BodyBoneName(bone)});
        }
        return person;
    }
};
