/* A small town, painted all the way round, and a camera that turns in its middle. */
#ifndef EXAMPLES_SCENE_H
#define EXAMPLES_SCENE_H

#include "kavori/image_data.h"

typedef struct Scene Scene;

/* Where the camera looks, in degrees: to the right, up, and how far it is tilted clockwise. */
typedef struct View {
    double yaw, pitch, roll;
    double exposure; /* 1 shows the scene as it was painted */
} View;

Scene* Scene_paint(void); /* NULL without memory */
void Scene_free(Scene* scene);

/* Takes a "YUV420_SEMIPLANAR" frame with the angle of view `aovx` across its width. */
void Scene_photograph(const Scene* scene, const View* view, double aovx, const kavori_ImageData* frame);

#endif
