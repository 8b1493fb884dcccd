#pragma once

#include "GameData/SerializedFile.h"

// What stands on canvases: game objects with a RectPlacement. The canvas and the group are behaviours.
//
//     StoredObject menu = Canvas();
//     menu["m_RenderMode"] = 0; // over the screen
//     AddBehaviour(file, AddGameObject(file, "Menu", {.rect = RectPlacement()}), std::move(menu));

namespace GameData
{

StoredObject Canvas(); ///< in the world
StoredObject CanvasGroup();
StoredObject CanvasRenderer(); ///< has its mesh and materials from scripts

} // namespace GameData
