#pragma once

class Material;
class Mesh;
class RenderingCommandBuffer;

/// Commands that draw into a texture of their own, in another view, and put everything back. Whoever has the buffer
/// carried out in the middle of a picture sees no difference.
void AddDetour(RenderingCommandBuffer& buffer, const Mesh& mesh, const Material& material);
