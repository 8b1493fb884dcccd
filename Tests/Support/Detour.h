#pragma once

class Material;
class Mesh;
class RenderingCommandBuffer;

/// Commands that draw into a texture of their own, in another view, and put everything back. Running the buffer in the
/// middle of a picture makes no difference to it.
void AddDetour(RenderingCommandBuffer& buffer, const Mesh& mesh, const Material& material);
