#pragma once

/// Makes SafeBinaryRead convert between the basic types: an "int" that is a "float" now, and the like. Called when the
/// engine starts; a second call changes nothing.
void RegisterStoredValueConversions();
