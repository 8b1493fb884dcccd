#pragma once

/// Binds the calls for displays and their descriptors.
void BindXRDisplays();
