#pragma shader Sample/StreamedTiles
#pragma property _Picture texture white TextureStack.Ground
#pragma property _Feedback vector 4
#pragma include Tiles.glsl
