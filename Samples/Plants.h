#pragma once

#include "GameData/DataFolder.h"

/// Returns whether a place of the ground, in metres from its corner, is good for a plant.
using IsFertile = bool (*)(float x, float z);

/// Adds the shaders of trees and grass. Returns the shader of the trees themselves.
GameData::ObjectRef AddPlantShaders(GameData::DataFolder& data, GameData::StoredObject& ground);
/// Firs on ground of that many metres and heights. Their heights are filled in.
void AddFirs(GameData::Scene& scene, GameData::StoredObject& ground, float size, float highest,
             GameData::ObjectRef shader, float (*getHeight)(float x, float z), IsFertile isFertile);
void AddGrass(GameData::Scene& scene, GameData::StoredObject& ground, int size, IsFertile isFertile);
