#pragma once

class Collider2D;
class Mesh;

/// Makes a mesh that covers the collider's shapes, in the world or as seen from the body's position or rotation.
/// Returns null when the collider is switched off, or there is no area.
Mesh* CreateColliderMesh(const Collider2D& collider, bool useBodyPosition, bool useBodyRotation);
