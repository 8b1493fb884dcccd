#pragma once

// Lets clips drive the fields of constraints, also those of single sources: "m_Sources.Array.data[2].weight". Each
// class calls its own as it becomes known; without the animation module nothing happens.

void RegisterPositionConstraintBinding();
void RegisterRotationConstraintBinding();
void RegisterScaleConstraintBinding();
void RegisterAimConstraintBinding();
void RegisterParentConstraintBinding();
void RegisterLookAtConstraintBinding();
