// A script of JSX artifacts, not of the interface. React publishes no build that defines globals.

import * as React from 'react';
import * as ReactDOM from 'react-dom';
import * as client from 'react-dom/client';

Object.assign(window, { React, ReactDOM: { ...ReactDOM, ...client } });
