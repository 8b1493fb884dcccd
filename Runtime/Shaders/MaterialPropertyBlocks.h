#pragma once

class ShaderPropertySheet;

/// Calls the function for each property block that scripts have made. Main thread only.
void ForEachMaterialPropertyBlock(void (*function)(ShaderPropertySheet& block));
