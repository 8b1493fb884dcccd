#pragma once

#include "Runtime/GameCode/GameObject.h"
#include "Tests/Support/PhysicsSystem.h"

#include <functional>
#include <span>
#include <vector>

class Collider;
class Rigidbody;

// Random stories of what happens to a few things in the 3D physics. Each is told once plainly and once with a twist
// that makes no difference: they sleep or are kept awake, are asked, are shown between steps, give way to clones, or
// are off for a moment. All must come to rest in the same places.
//
//     TellPhysicsStories({.build = [](PhysicsStage& stage) { Add<Rigidbody>(stage.Add("Crate", {0, 1, 0})); },
//                         .changes = kChanges},
//                        100);

/// The things that a story is about. All of them lie below one game object.
class PhysicsStage
{
public:
    PhysicsStage();
    PhysicsStage(const PhysicsStage&) = delete;
    ~PhysicsStage();

    GameObject& Add(const char* name, const Vector3f& position);
    void ReplaceByClone();

    GameObject& GetRoot() const { return *m_Root; }
    size_t GetCount() const { return m_Names.size(); }
    const char* GetName(size_t index) const { return m_Names[index]; }
    GameObject& Get(size_t index) const;
    void ForEachBody(void (*function)(Rigidbody&)) const;

private:
    GameObject* m_Root;
    std::vector<const char*> m_Names;
};

/// When a change makes a difference after all. Bits.
enum PhysicsExceptions : uint32_t
{
    kChangedByWaking = 1,  ///< the change puts something to sleep on its way, or sleepers don't notice it
    kChangedByCloning = 2, ///< clones don't know of the change
    kChangedByMotion = 4,  ///< the change takes hold of things where they are: it waits until they rest
    kChangedByPauses = 8   ///< what was off, or is a clone, counts anew from where it is
};

/// Changes one of the things, by so much: numbers from -1 to 1.
struct PhysicsChange
{
    const char* name;
    std::function<void(PhysicsStage&, GameObject&, const Vector3f& amount)> make;
    uint32_t exceptions = 0; ///< PhysicsExceptions
};

/// Changes a component. Game objects without it stay as they are.
template <class T>
auto Change(void (*change)(T&, const Vector3f& amount))
{
    return [change](PhysicsStage&, GameObject& gameObject, const Vector3f& amount)
    {
        if (auto* component = gameObject.GetComponent<T>())
            change(*component, amount);
    };
}

/// A change of any thing, for as long as it takes others to notice.
void SwitchOffForAMoment(PhysicsStage& stage, GameObject& gameObject, const Vector3f& amount);
// Changes of the world.
void LetAllTouchOrNot(PhysicsStage& stage, GameObject& gameObject, const Vector3f& amount); ///< what is on layer 0
void ChangeGravity(PhysicsStage& stage, GameObject& gameObject, const Vector3f& amount);

struct PhysicsPlot
{
    void (*build)(PhysicsStage&);
    std::span<const PhysicsChange> changes;
    uint32_t exceptions = 0; ///< those of all changes
    int stepsUntilRest = 150;
    float tolerance = 0.05F;
    bool onlyHeights = false;         ///< they may roll or slide
    const Collider* ground = nullptr; ///< below the stage, if there is any
};

/// Tells so many stories with each twist.
void TellPhysicsStories(const PhysicsPlot& plot, uint32_t count);
