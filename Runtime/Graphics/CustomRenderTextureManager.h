#pragma once

/// Draws the textures that materials of the game paint anew, frame by frame. Main thread only.
// Provisional: there are none.
class CustomRenderTextureManager
{
public:
    void Update() {}
};

inline CustomRenderTextureManager& GetCustomRenderTextureManager()
{
    static CustomRenderTextureManager s_Manager;
    return s_Manager;
}
