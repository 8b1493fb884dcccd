#pragma once

#include "Samples/Scripts/Story.h"
#include "ScriptClasses/Effectors2D.h"
#include "ScriptClasses/Joints2D.h"
#include "ScriptClasses/Tilemaps.h"

namespace Lanterns
{
/// Remembers what its thing has been through.
struct Flotsam : MonoBehaviour
{
    void OnCollisionEnter2D() { ++landings; }
    void OnCollisionExit2D() { ++departures; }

    int32_t landings = 0;
    int32_t departures = 0;
};

/// A plank of a bridge. When its joint breaks, the whole bridge falls.
struct Plank : MonoBehaviour
{
    void OnJointBreak2D(Joint2D* joint);

    static inline bool s_IsBridgeBroken = false;
};

/// A canal, flat as a picture. It is built when the water comes.
struct Canal : MonoBehaviour
{
    // Set in the scene: what everything is made of.
    SpriteRenderer* block = nullptr;
    SpriteRenderer* disc = nullptr;

    IEnumerator* Flow();

private:
    GameObject* Put(SpriteRenderer* shape, const char* name, const Vector2& place, const Vector2& size,
                    const Color& color, Transform* parent = nullptr);
    Rigidbody2D* Drop(SpriteRenderer* shape, const char* name, const Vector2& place, const Vector2& size,
                      const Color& color);
    Tilemap* LayTiles(const char* name, const Vector2& place, const Vector3Int& size, const Color& color);

    void BuildQuay();
    void FillWater();
    void HangBridge();
    void SetUpRaft();

    GameObject* m_Quay = nullptr;
    Flotsam* m_Crate = nullptr;
    Tilemap* m_Bed = nullptr;
    Flotsam* m_Raft = nullptr;
};
} // namespace Lanterns
