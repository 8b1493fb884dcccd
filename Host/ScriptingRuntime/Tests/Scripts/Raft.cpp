/*
 * Runs a small 2D physics scene made of tilemaps and logs what happens in it. RiverBed builds a
 * fixed floor and a raft with a body in Start, then uses its count of fixed steps as the clock for
 * logging the height, removing floor tiles and quitting with code 5. Raft sits on the falling
 * object and logs each contact that begins or ends.
 */
#include "ScriptClasses/Script.h"
#include "ScriptClasses/Tilemaps.h"

#include <cstdio>

using namespace QuarnEngine;

namespace
{
/// Tells what its body touches.
struct Raft : MonoBehaviour
{
    void OnCollisionEnter2D(Collision2D* collision) { Tell("lands on", collision); }
    void OnCollisionExit2D(Collision2D* collision) { Tell("leaves", collision); }

private:
    static void Tell(const std::string& what, Collision2D* collision)
    {
        Debug::Log("raft " + what + " " + collision->GetGameObject()->GetName());
    }
};
const auto s_Raft = Class<Raft, MonoBehaviour>("Game.Raft");

/// Drops a raft of tiles onto a floor of tiles, digs a hole under it after 3 seconds, and ends the game a second later.
struct RiverBed : MonoBehaviour
{
    void Start()
    {
        // Makes every frame advance game time by exactly one fixed step, so the run doesn't depend
        // on how fast frames are drawn.
        CallEngine<"QuarnEngine.Time::set_captureDeltaTime">(Time::GetFixedDeltaTime());
        m_Floor = MakeMap("floor", 0, -10, 10);
        // The raft's two rows reach down to 1 if cells are one unit high, so it falls one unit
        // onto the floor's top at 0 and its position comes to rest near 2.
        m_Raft = MakeMap("raft", 3, -1, 1)->GetGameObject();
        m_Raft->AddComponent<Rigidbody2D>();
        m_Raft->AddComponent<Raft>();
    }
    void FixedUpdate()
    {
        ++m_StepCount;
        if (m_StepCount % 50 == 0)
        {
            char text[32];
            snprintf(text, sizeof(text), "raft at %.2f", m_Raft->GetTransform()->GetPosition().y);
            Debug::Log(text);
        }
        // The hole covers columns -3 to 3 and both rows, while the raft covers only -1 to 1, so
        // two free columns remain on each side for it to fall through.
        if (m_StepCount == 150)
            for (int32_t x = -3; x <= 3; ++x)
                for (const int32_t y : {-2, -1})
                    m_Floor->SetTile({x, y, 0}, nullptr);
        if (m_StepCount == 200)
            Application::Quit(5);
    }

private:
    /// Two rows of tiles. The upper one's top lies at the height.
    static Tilemap* MakeMap(std::string_view name, float height, int32_t firstColumn, int32_t lastColumn)
    {
        auto* plank = ScriptableObject::CreateInstance<Tile>();
        plank->colliderType = TileColliderType::kGrid;
        auto* object = New<GameObject>(name);
        object->GetTransform()->SetPosition({0, height, 0});
        object->AddComponent<Grid>();
        auto* map = object->AddComponent<Tilemap>();
        for (int32_t x = firstColumn; x <= lastColumn; ++x)
            for (const int32_t y : {-2, -1})
                map->SetTile({x, y, 0}, plank);
        object->AddComponent<TilemapCollider2D>();
        return map;
    }

    Tilemap* m_Floor = nullptr;
    GameObject* m_Raft = nullptr;
    int32_t m_StepCount = 0;
};
const auto s_RiverBed = Class<RiverBed, MonoBehaviour>("Game.RiverBed");
} // namespace
