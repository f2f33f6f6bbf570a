// All test binaries begin here.
#include "shared/environment.h"
#include "shared/step_writer.h"

#include <gmock/gmock.h>
#include <iostream>

int main(int count, char** arguments)
{
    using namespace OXA;
    testing::InitGoogleMock(&count, arguments);
    TestTools::StepWriter steps(std::cout);
    if (TestTools::NumberFrom("STEPS", 0) != 0)
        IPipelineObserver::ofAllCompiles = &steps;
    return RUN_ALL_TESTS();
}
