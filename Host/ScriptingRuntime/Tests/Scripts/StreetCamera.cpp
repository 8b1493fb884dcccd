#include "ScriptClasses/Cameras.h"
#include "ScriptClasses/Script.h"
#include "ScriptClasses/Textures.h"

using namespace QuarnEngine;

namespace
{
/// Goes to a wall and back, as its texture gets and loses its large levels.
struct StreetCamera : MonoBehaviour
{
    void Update()
    {
        if (++m_FrameCount > 5000)
            Application::Quit(1);
        if (!m_Wall)
        {
            for (Texture2D* texture : *Object::FindObjectsOfType<Texture2D>())
                m_Wall = texture->GetName() == "Wall" ? texture : m_Wall;
            CallEngine<"QuarnEngine.Texture::set_streamingTextureDiscardUnusedMips">(true);
        }
        constexpr int32_t kLevels[] = {2, 0, 2};
        constexpr float kNextPlaces[] = {-1, -1000, 0};
        if (m_Wall->GetLoadedMipmapLevel() != kLevels[m_Stop])
            return;
        Debug::Log("wall has level " + std::to_string(kLevels[m_Stop]));
        GetTransform()->SetPosition({0, 0, kNextPlaces[m_Stop]});
        if (++m_Stop == 3)
            Application::Quit(6);
    }

private:
    Texture2D* m_Wall = nullptr;
    int32_t m_Stop = 0;
    int32_t m_FrameCount = 0;
};
const auto s_StreetCamera = Class<StreetCamera, MonoBehaviour>("Game.StreetCamera");
} // namespace
