#pragma once

class Collider2D;
class Mesh;

/// A new mesh that covers what the collider's shapes do: in the world, or seen from the body's position or rotation.
/// Null when the collider is switched off, or there is no area.
Mesh* CreateColliderMesh(const Collider2D& collider, bool useBodyPosition, bool useBodyRotation);
