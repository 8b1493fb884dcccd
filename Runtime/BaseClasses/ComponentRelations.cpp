/*
 * Answers which component classes a class requires, excludes or may repeat on one game object. The
 * first question fills one map from three sources: the requirements that the modules declare, the
 * conflict table and the list of repeatable classes. Relate turns a pair of names into types and
 * writes the relation down for the derived classes too, so that a later question is a single
 * lookup by type.
 */
#include "Runtime/BaseClasses/ComponentRelations.h"

#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

#include <algorithm>

namespace
{
// The classes are named, since a build may lack any of them.
struct Conflict
{
    const char* componentClass;
    // At least one place must stay null, since the loop in GetRelations stops at nothing else;
    // five names are the most that fit.
    const char* others[6]; // up to the first null
};

// Only the written direction is recorded. MeshFilter and TextMesh exclude each other because each
// has a row that names the other.
constexpr Conflict kConflicts[] = {
    {"MeshFilter", {"TextMesh", "SpriteRenderer", "TilemapRenderer", "SpriteShapeRenderer"}},
    {"TextMesh", {"MeshFilter"}},
    {"MeshRenderer", {"SpriteRenderer", "TilemapRenderer", "SpriteShapeRenderer"}},
    {"SpriteRenderer", {"MeshFilter", "MeshRenderer", "TilemapRenderer", "SpriteShapeRenderer"}},
    {"TilemapRenderer", {"MeshFilter", "MeshRenderer", "SpriteRenderer", "SpriteShapeRenderer"}},
    {"SpriteShapeRenderer", {"MeshFilter", "MeshRenderer", "SpriteRenderer", "TilemapRenderer"}},

    {"Rigidbody", {"Rigidbody2D", "Collider2D", "Joint2D", "ArticulationBody"}},
    {"ArticulationBody", {"Rigidbody2D", "Collider2D", "Joint2D", "Rigidbody"}},
    {"Collider", {"Rigidbody2D", "Collider2D", "Joint2D"}},
    {"Joint", {"Rigidbody2D", "Collider2D", "Joint2D"}},
    {"ConstantForce", {"Rigidbody2D", "Collider2D", "Joint2D"}},
    {"Rigidbody2D", {"Rigidbody", "ArticulationBody", "Collider", "Joint", "ConstantForce"}},
    {"Collider2D", {"Rigidbody", "ArticulationBody", "Collider", "Joint", "ConstantForce"}},
    {"Joint2D", {"Rigidbody", "ArticulationBody", "Collider", "Joint", "ConstantForce"}},
    {"PhysicsUpdateBehaviour2D", {"Rigidbody", "ArticulationBody", "Collider", "Joint"}},
    {"Effector2D", {"Rigidbody", "ArticulationBody", "Collider", "Effector2D"}},
};

// A derived class does not get the permission from its base, so each class that may repeat needs
// its own entry.
constexpr const char* kMultipleClasses[] = {
    "SpringJoint2D",     "DistanceJoint2D",   "FixedJoint2D",    "FrictionJoint2D",
    "HingeJoint2D",      "RelativeJoint2D",   "TargetJoint2D",   "SliderJoint2D",
    "WheelJoint2D",      "ConstantForce2D",   "HingeJoint",      "FixedJoint",
    "CharacterJoint",    "ConfigurableJoint", "SpringJoint",     "AudioSource",
    "VideoPlayer",       "OffMeshLink",       "Skybox",          "MonoBehaviour",
    "BoxCollider",       "SphereCollider",    "CapsuleCollider", "MeshCollider",
    "CircleCollider2D",  "BoxCollider2D",     "EdgeCollider2D",  "PolygonCollider2D",
    "CapsuleCollider2D", "CustomCollider2D",
};

struct Relations
{
    // Relate keeps both lists sorted by runtime type index and free of duplicates.
    dynamic_array<const NativeTypeRecord*> required;
    dynamic_array<const NativeTypeRecord*> conflicting;
    bool allowsMultiple = false;
};

using RelationsMap = core::hash_map<const NativeTypeRecord*, Relations>;
LazyStaticObject<RelationsMap> s_Relations(kMemResource, "Managers", "ComponentRelations");

/// Says of a class and of all derived from it that they relate to `other`.
void Relate(RelationsMap& relations, dynamic_array<const NativeTypeRecord*> Relations::*kind, const char* className,
            const char* otherName)
{
    const NativeTypeRecord* type = TypeRegistry::FindTypeByName(className);
    const NativeTypeRecord* other = TypeRegistry::FindTypeByName(otherName);
    if (!type || !other)
        return;
    dynamic_array<const NativeTypeRecord*> derived;
    TypeRegistry::FindAllDerivedClasses(*type, derived);
    for (const NativeTypeRecord* each : derived)
    {
        dynamic_array<const NativeTypeRecord*>& others = relations[each].*kind;
        const auto isBefore = [](const NativeTypeRecord* a, const NativeTypeRecord* b)
        { return a->runtimeTypeIndex < b->runtimeTypeIndex; };
        // The first class whose index is not below the other's marks the place. With indexes 12
        // and 30 in the list, 20 goes before 30; a second 20 finds itself there and is skipped, as
        // happens when rows for a base and for a derived class name the same class.
        const auto place = std::lower_bound(others.begin(), others.end(), other, isBefore);
        if (place == others.end() || *place != other)
            others.insert(place, other);
    }
}

const Relations& GetRelations(const NativeTypeRecord& type)
{
    RelationsMap& relations = *s_Relations;
    // An empty map stands for "not yet worked out". Once filled it is not built again, so a class
    // registered later would go without its relations.
    if (relations.empty())
    {
        for (const Module* module : ModuleCallbacks::Get().modules)
            for (const ComponentRequirement& requirement : module->requirements)
                Relate(relations, &Relations::required, requirement.componentClass, requirement.requiredClass);
        for (const Conflict& conflict : kConflicts)
            for (const char* const* other = conflict.others; *other; ++other)
                Relate(relations, &Relations::conflicting, conflict.componentClass, *other);
        for (const char* name : kMultipleClasses)
            if (const NativeTypeRecord* multiple = TypeRegistry::FindTypeByName(name))
                relations[multiple].allowsMultiple = true;
    }
    static const Relations kNone;
    // Unlike the index operator, find adds nothing for a class without relations, so the filled
    // map stays as it is and references handed out earlier hold. Such a class gets the shared
    // empty record: nothing required, nothing excluded, one per game object.
    const auto found = relations.find(&type);
    return found != relations.end() ? found->second : kNone;
}
} // namespace

const dynamic_array<const NativeTypeRecord*>& GetRequiredComponents(const NativeTypeRecord& type)
{
    return GetRelations(type).required;
}

const dynamic_array<const NativeTypeRecord*>& GetConflictingComponents(const NativeTypeRecord& type)
{
    return GetRelations(type).conflicting;
}

bool DoesComponentAllowMultipleInclusion(const NativeTypeRecord& type)
{
    return GetRelations(type).allowsMultiple;
}
